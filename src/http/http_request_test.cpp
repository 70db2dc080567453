#include "http/http_request.h"

#include <gmock/gmock.h>

#include "testing/test_folder.h"

using namespace ovx;
using ::testing::ElementsAre;

namespace {

class HTTPReqTest : public ::testing::Test {
protected:
    // All at once, or as slowly as a network can be.
    std::unique_ptr<HTTPReq> read(const std::string& bytes, bool byteByByte = false, std::uint64_t maxBody = 200000) {
        auto request = std::make_unique<HTTPReq>(folder.path(), maxBody);
        taken = 0;
        while (taken < bytes.size() && !request->isComplete())
            taken += request->feed(std::string_view(bytes).substr(taken, byteByByte ? 1 : bytes.npos));
        return request;
    }
    std::unique_ptr<HTTPReq> post(const std::string& type, const std::string& body, bool byteByByte = false) {
        return read("POST /x HTTP/1.1\r\nContent-Type: " + type + "\r\nContent-Length:" + std::to_string(body.size()) +
                        "\r\n\r\n" + body + "next",
                    byteByByte);
    }
    TestFolder folder;
    std::size_t taken = 0;
};

TEST_F(HTTPReqTest, UnderstandsRequestLines) {
    struct {
        std::string_view line, path, logged;
    } const cases[] = {
        {"GET / HTTP/1.1", "\\", "GET \\"},
        {"get /x http/1.1", "\\x", "GET \\x"},
        {"HEAD /dir/ HTTP/1.1", "\\dir\\", "HEAD \\dir\\"},
        {"GET /a/../b HTTP/1.1", "\\b", "GET \\b"},
        {"GET /%2e%2e/%2e%2e/x%0d HTTP/1.1", "\\x#", "GET \\x#"},
        {"GET /a?b=1#frag HTTP/1.1", "\\a", "GET \\a?b=1"},
        {"GET /a?x/login?y#/login# HTTP/1.1", "\\a", "GET \\a?x/login?y"},
        {"GET /a?id=5kGh&b=2 HTTP/1.1", "\\a", "GET \\a?id=***&b=2"},
    };
    for (const auto& c : cases) {
        const auto request = read(std::string(c.line) + "\r\n\r\n");
        EXPECT_FALSE(request->isBad()) << c.line;
        EXPECT_EQ(request->getPath(), c.path);
        EXPECT_EQ(request->describeRequestLine(), c.logged);
    }
}

TEST_F(HTTPReqTest, RefusesWhatItCannotFollow) {
    const std::string get = "GET /index HTTP/1.1\r\n", post = "POST /index HTTP/1.1\r\n";
    for (const std::string& text :
         {std::string("GET /x\r\n"), std::string("PUT /index HTTP/1.1\r\n"), std::string("GET /index HTML/1.1\r\n"),
          get + "Transfer-Encoding: chunked\r\n", post + "Content-Length: 200001\r\n", post + "Content-Length: 5x\r\n",
          post + "Content-Length: 5\r\nContent-Length: 6\r\n", post + "Content-Length : 3\r\n",
          post + "Transfer-Encoding\t: chunked\r\n", post + "X: y\nContent-Length: 3\r\n",
          post + " Content-Length: 3\r\n", get + "X: " + std::string(70000, 'x') + "\r\n"}) {
        const auto request = read(text + "\r\n");
        EXPECT_TRUE(request->isComplete() && request->isBad()) << text;
        EXPECT_TRUE(request->isConnectionClose());
    }
}

TEST_F(HTTPReqTest, AsksBeforeItTakesABody) {
    const auto request = read("POST /index HTTP/1.1\r\nContent-Length: 200001\r\n\r\nxxx");
    EXPECT_TRUE(request->isTooLarge());
    EXPECT_EQ(taken, 48u);
}

TEST_F(HTTPReqTest, ReadsQueriesAndHeaders) {
    const auto request = read(
        "GET /a?a=1+2&b=%41&c&&d=3=4&x+AD0-5 HTTP/1.1\r\nHost:mail.example:8000\r\n"
        "Content-Type: text/plain;\r\nConnection: keep-alive\r\nauthorization: abc \r\n"
        "X-Long: " +
        std::string(10000, 'x') + "\r\n\r\n");
    EXPECT_EQ(request->getQueryParam("A"), "1 2");
    EXPECT_EQ(request->getQueryParam("b"), "A");
    EXPECT_EQ(request->findQueryParam("c"), std::nullopt);
    EXPECT_EQ(request->getQueryParam("x"), "5");
    EXPECT_EQ(request->getAuthorization(), "abc");
    EXPECT_FALSE(request->isConnectionClose());
    EXPECT_TRUE(read("GET /a HTTP/1.1\r\n\r\n")->isConnectionClose());
}

TEST_F(HTTPReqTest, KnowsWhatABrowserSendsForAnotherSitesPage) {
    const std::pair<std::string, bool> cases[] = {
        {"", false},
        {"Origin: http://Mail.example:8000", false},
        {"Origin: http://mail.example", true},
        {"Origin: https://evil.example:8000", true},
        {"Origin: null", true},
        {"Sec-Fetch-Site: same-origin\r\nOrigin: https://behind.a.proxy", false},
        {"Sec-Fetch-Site: none", false},
        {"Sec-Fetch-Site: cross-site", true},
        {"Sec-Fetch-Site: same-site", true},
    };
    for (const auto& [headers, isForeign] : cases) {
        const std::string lines = headers + (headers.empty() ? "" : "\r\n");
        const auto request = read("GET / HTTP/1.1\r\nHost: mail.example:8000\r\n" + lines + "\r\n");
        EXPECT_EQ(request->isFromOtherSite(), isForeign) << headers;
    }
}

TEST_F(HTTPReqTest, LeavesWhatFollowsToTheNextRequest) {
    const std::string first = "GET /a HTTP/1.1\r\nContent-Length: 3\r\n\r\nabc";
    EXPECT_FALSE(read(first + "GET /b")->isBad());
    EXPECT_EQ(taken, first.size());
}

TEST_F(HTTPReqTest, ReadsForms) {
    const std::string large(150000, 'v');
    for (const bool slowly : {false, true}) {
        const auto request =
            post("application/x-www-form-urlencoded; charset=UTF-8",
                 "a&b=1&text=x%2By+z%zz&empty=&" + std::string(150, 'n') + "=long&big=" + large, slowly);
        ASSERT_NE(request->getBody(), nullptr);
        const POSTReader posted(*request->getBody());
        EXPECT_EQ(posted.getFieldCount(), 5u);
        EXPECT_EQ(posted.getField("AB"), "1");
        EXPECT_EQ(posted.getField("text"), "x+y z#");
        EXPECT_TRUE(posted.hasField("empty"));
        EXPECT_EQ(posted.getField(std::string(100, 'n')), "long");
        EXPECT_EQ(posted.getField("big"), large);
        // Strangers get no such memory.
        EXPECT_FALSE(POSTReader(*request->getBody(), POSTReader::limitBeforeLogin).hasField("big"));
    }
    EXPECT_TRUE(platform::listNames(folder.path())->empty()) << "nothing is left behind";
}

TEST_F(HTTPReqTest, ReadsUploads) {
    const std::string tricky = "\r\n--b\r\r\n--boun\r\n-", large(100000, 'z');
    const std::string body =
        "preamble\r\n--bound\r\nContent-Disposition: form-data; name=\"file\"; filename=\"C:\\dir\\a;b.txt\"\r\n"
        "Content-Type: text/plain\r\n\r\n" +
        tricky + "\r\n--bound\r\ncontent-disposition: form-data;\r\n name=file; filename=two\r\n\r\n" + large +
        "\r\n--bound\r\nContent-Disposition: form-data; name=\"none\"\r\n\r\n\r\n--bound--\r\nepilogue";
    for (const bool slowly : {false, true}) {
        const auto request = post("multipart/form-data; boundary=\"bound\"", body, slowly);
        const HTTPBody* posted = request->getBody();
        ASSERT_NE(posted, nullptr);
        ASSERT_EQ(posted->getUploadCount(), 3u);
        EXPECT_EQ(posted->getUpload(0).fileName, "a;b.txt");
        EXPECT_EQ(posted->getUpload(1).fieldName, "file");
        EXPECT_EQ(posted->getUpload(2).size, 0u);
        ASSERT_TRUE(posted->saveUpload(0, folder / "one") && posted->saveUpload(1, folder / "two"));
        EXPECT_EQ(platform::readFile(folder / "one"), tricky);
        EXPECT_EQ(platform::readFile(folder / "two"), large);
    }
}

}  // namespace
