/*
 * Drives the session functions through their plain handles and checks what a session keeps for its
 * caller: a driver pointer, an error and a lock. A test opens a session, uses it and disposes of
 * it, and a driver object that counts its living instances shows when the last reference is gone.
 * Errors are also written and read with VI_NULL in place of a session, and these belong to the
 * calling thread. The tests of the lock sleep briefly to let another thread block; too short a
 * sleep makes them check less, but does not make them fail.
 */
#include "platform/ivi/ivi_session.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <thread>
#include <vector>

#include "mervon/error.h"
#include "mervon/object.h"

using namespace mervon;

namespace {

struct Driver final : ComObject<IUnknown> {
    explicit Driver(std::atomic<int>& alive) : alive(alive) { ++alive; }
    ~Driver() override { --alive; }

    std::atomic<int>& alive;
};

ViSession NewSession() {
    ViSession session = VI_NULL;
    EXPECT_EQ(IviSession_New(&session), VI_SUCCESS);
    EXPECT_NE(session, ViSession{VI_NULL});
    return session;
}

std::pair<ViStatus, std::string> ErrorOf(ViSession session) {
    ViStatus status = VI_SUCCESS;
    char text[64] = "";
    EXPECT_EQ(IviSession_GetError(session, sizeof text, &status, text), VI_SUCCESS);
    return {status, text};
}

constexpr ViStatus kIoError = -1073807298;

TEST(IviSessionDeathTest, TheErrorsOfTheMainThreadCanBeReadAtExit) {
    static constexpr char kText[] = "A text that is too long to be kept in the string itself";
    const auto failAndExit = [] {
        // std::exit destroys the thread_local objects of the main thread before it calls this
        // handler, so a text kept in a plain thread_local string would be freed by now. _Exit ends
        // the child with the verdict; the 2 given to std::exit would show that the handler had not
        // decided.
        std::atexit([] {
            const bool kept = ErrorOf(VI_NULL).second == kText && TakeErrorText() == kText;
            std::_Exit(kept ? 0 : 1);
        });
        IviSession_SetError(VI_NULL, -1, kText);
        Fail(E_FAIL, kText);
        std::exit(2);
    };
    EXPECT_EXIT(failAndExit(), testing::ExitedWithCode(0), "");
}

}  // namespace

TEST(IviSessionTest, KeepsTheDriverUntilTheSessionIsClosed) {
    std::atomic<int> alive = 0;
    const ViSession session = NewSession();
    // The temporary pointer lets go at the end of this statement, so a count of 1 on the next line
    // shows that the session took a reference of its own.
    ASSERT_EQ(IviSession_SetDataPtr(session, MakeComObject<Driver>(alive).Get()), VI_SUCCESS);
    ASSERT_EQ(alive, 1);
    ComPtr<IUnknown> driver;
    ASSERT_EQ(IviSession_GetDataPtr(session, driver.Out()), VI_SUCCESS);
    EXPECT_EQ(IviSession_Dispose(session), VI_SUCCESS);
    EXPECT_EQ(alive, 1) << "the caller holds it";
    driver.Reset();
    EXPECT_EQ(alive, 0);
}

TEST(IviSessionTest, AClosedHandleFailsEverywhere) {
    const ViSession session = NewSession();
    ASSERT_EQ(IviSession_Dispose(session), VI_SUCCESS);
    // A new session is open while the old handle is tried, so that a reused number, which would
    // lead the old handle to the new session, is noticed.
    const ViSession next = NewSession();
    EXPECT_NE(next, session);

    IUnknown* driver = nullptr;
    ViStatus status = VI_SUCCESS;
    EXPECT_EQ(IviSession_GetDataPtr(session, &driver), VI_ERROR_INV_OBJECT);
    EXPECT_EQ(IviSession_SetDataPtr(session, nullptr), VI_ERROR_INV_OBJECT);
    EXPECT_EQ(IviSession_SetError(session, kIoError, "late"), VI_ERROR_INV_OBJECT);
    EXPECT_EQ(IviSession_GetError(session, 0, &status, nullptr), VI_ERROR_INV_OBJECT);
    EXPECT_EQ(IviSession_ClearError(session), VI_ERROR_INV_OBJECT);
    EXPECT_EQ(IviSession_Lock(session, nullptr), VI_ERROR_INV_OBJECT);
    EXPECT_EQ(IviSession_Unlock(session, nullptr), VI_ERROR_INV_OBJECT);
    EXPECT_EQ(IviSession_Dispose(session), VI_ERROR_INV_OBJECT);
    EXPECT_EQ(IviSession_Dispose(next), VI_SUCCESS);
}

TEST(IviSessionTest, ErrorsStayWithTheirSessionAndThread) {
    const ViSession session = NewSession();
    IviSession_SetError(session, kIoError, "IO error");
    IviSession_SetError(VI_NULL, kIoError, "Unknown resource");
    EXPECT_EQ(ErrorOf(session), std::pair(kIoError, std::string("IO error")));
    EXPECT_EQ(ErrorOf(session).second, "IO error") << "reading keeps it";
    std::thread([] { EXPECT_EQ(ErrorOf(VI_NULL).second, ""); }).join();
    EXPECT_EQ(ErrorOf(VI_NULL).second, "Unknown resource");

    IviSession_SetError(session, VI_SUCCESS, nullptr);
    EXPECT_EQ(ErrorOf(session), std::pair(ViStatus{VI_SUCCESS}, std::string()));
    IviSession_ClearError(VI_NULL);
    EXPECT_EQ(ErrorOf(VI_NULL).second, "");
    IviSession_Dispose(session);
}

TEST(IviSessionTest, TextIsCopiedByTheBufferRule) {
    const struct {
        ViInt32 size, result;
        std::string_view copied;
    } cases[] = {{0, 7, "......."},
                 {1, 7, std::string_view("\0......", 7)},
                 {4, 7, std::string_view("K23\0...", 7)},
                 {6, 7, std::string_view("K2359\0.", 7)},
                 {7, 0, std::string_view("K2359T\0", 7)},
                 {-1, 0, std::string_view("K2359T\0", 7)}};
    // The six characters need 7 bytes with their terminator. Size 4 gives "K23", a terminator and
    // the result 7, the size that would do; 0 writes nothing, and -1 sets no limit. The dots show
    // which bytes were left alone.
    for (const auto& [size, result, copied] : cases) {
        std::string buffer(7, '.');
        EXPECT_EQ(CopyText("K2359T", size, buffer.data()), result) << size;
        EXPECT_EQ(buffer, copied) << size;
    }
    EXPECT_EQ(CopyText("K2359T", 100, nullptr), 7);

    char buffer[] = "......";
    // "5 µm" takes 5 bytes in UTF-8, hence 6 with the terminator. Size 4 has room for 3, but the
    // third is only the first half of µ, so the copy stops after the space.
    EXPECT_EQ(CopyText("5 µm", 4, buffer), 6) << "a character is copied whole or not at all";
    EXPECT_STREQ(buffer, "5 ");
}

TEST(IviSessionTest, TheLockBelongsToOneThread) {
    const ViSession session = NewSession();
    ViBoolean hasLock = VI_FALSE;
    ASSERT_EQ(IviSession_Lock(session, &hasLock), VI_SUCCESS);
    EXPECT_TRUE(hasLock);
    EXPECT_EQ(IviSession_Lock(session, &hasLock), VI_SUCCESS) << "counted by the caller, so still one lock";
    // Without a flag the lock is counted: it is now held twice, once under hasLock and once here,
    // so the other thread gets in only after both calls of Unlock below.
    EXPECT_EQ(IviSession_Lock(session, nullptr), VI_SUCCESS);

    std::atomic<bool> entered = false;
    std::thread other([&] {
        EXPECT_EQ(IviSession_Unlock(session, nullptr), VI_ERROR_SESN_NLOCKED);
        EXPECT_EQ(IviSession_Lock(session, nullptr), VI_SUCCESS);
        entered = true;
        EXPECT_EQ(IviSession_Unlock(session, nullptr), VI_SUCCESS);
    });
    EXPECT_EQ(IviSession_Unlock(session, nullptr), VI_SUCCESS);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_FALSE(entered);
    EXPECT_EQ(IviSession_Unlock(session, &hasLock), VI_SUCCESS);
    EXPECT_FALSE(hasLock);
    other.join();
    EXPECT_EQ(IviSession_Unlock(session, &hasLock), VI_SUCCESS) << "nothing to do";
    EXPECT_EQ(IviSession_Unlock(session, nullptr), VI_ERROR_SESN_NLOCKED);
    IviSession_Dispose(session);
}

TEST(IviSessionTest, ClosingWakesThoseWhoWaitForTheLock) {
    const ViSession session = NewSession();
    ASSERT_EQ(IviSession_Lock(session, nullptr), VI_SUCCESS);
    std::thread waiting([&] { EXPECT_EQ(IviSession_Lock(session, nullptr), VI_ERROR_INV_OBJECT); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(IviSession_Dispose(session), VI_SUCCESS);
    waiting.join();
}

TEST(IviSessionTest, ASessionClosedWhileInUseHandsOutNoDeadDriver) {
    std::atomic<int> alive = 0;
    for (int round = 0; round < 200; ++round) {
        const ViSession session = NewSession();
        IviSession_SetDataPtr(session, MakeComObject<Driver>(alive).Get());
        std::vector<std::thread> users;
        for (int i = 0; i < 3; ++i)
            users.emplace_back([session] {
                ComPtr<IUnknown> driver;
                // Ends when Dispose makes the handle invalid. As asks the object itself, so a
                // driver destroyed too early would be touched here.
                while (IviSession_GetDataPtr(session, driver.Out()) == VI_SUCCESS)
                    EXPECT_TRUE(driver.As<IUnknown>());
            });
        EXPECT_EQ(IviSession_Dispose(session), VI_SUCCESS);
        for (std::thread& user : users) user.join();
    }
    EXPECT_EQ(alive, 0);
}
