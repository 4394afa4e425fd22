// The CPU time that a model call costs its caller. The stand-in model server answers.

#include <cstdio>
#include <ctime>
#include <set>
#include <string>

#include <curl/curl.h>
#include <malloc.h>

#include "inference/model/usage.h"
#include "inference/remote/backend.h"
#include "inference/remote/testing/model_server.h"

namespace kelbrant::inference {
namespace {

template <typename Work>
double cpu_us(int times, Work work) {
  const auto now_us = [] {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) * 1e6 + static_cast<double>(time.tv_nsec) / 1e3;
  };
  const double start = now_us();
  for (int i = 0; i < times; ++i) work();
  return (now_us() - start) / times;
}

size_t append(char* bytes, size_t, size_t count, void* body) {
  static_cast<std::string*>(body)->append(bytes, count);
  return count;
}

// A plain POST over libcurl, as the lower bound.
class BarePost {
 public:
  BarePost(std::string url, std::string body) : url_(std::move(url)), body_(std::move(body)) {
    headers_ = curl_slist_append(headers_, "Content-Type: application/json");
    curl_easy_setopt(handle_, CURLOPT_URL, url_.c_str());
    curl_easy_setopt(handle_, CURLOPT_HTTPHEADER, headers_);
    curl_easy_setopt(handle_, CURLOPT_POSTFIELDS, body_.c_str());
    curl_easy_setopt(handle_, CURLOPT_WRITEFUNCTION, append);
    curl_easy_setopt(handle_, CURLOPT_WRITEDATA, &answer_);
  }
  ~BarePost() {
    curl_easy_cleanup(handle_);
    curl_slist_free_all(headers_);
  }
  BarePost(const BarePost&) = delete;
  BarePost& operator=(const BarePost&) = delete;

  const std::string& send() {
    answer_.clear();
    INVARIANT(curl_easy_perform(handle_) == CURLE_OK, "the model server answers");
    return answer_;
  }

 private:
  const std::string url_;
  const std::string body_;
  std::string answer_;
  curl_slist* headers_ = nullptr;
  CURL* handle_ = curl_easy_init();
};

void chat() {
  const ModelServer server;
  const auto backend = must(build_remote_backend(server.profile(BackendKind::kOpenAiCompat)));
  const auto request = ChatRequest::user_prompt({}, "", "v1", std::string(2000, 'x'));
  const double ours = cpu_us(1000, [&] { must(backend->chat(request, {})); });
  std::set<int> connections;
  const auto requests = server.requests();
  for (const Json& seen : requests) connections.insert(seen["connection"].get<int>());
  BarePost bare(server.url() + "/chat/completions", to_text(requests.back()["body"]));
  const double least = cpu_us(1000, [&] { bare.send(); });
  std::printf("chat: %.0f us a call, %.2f times a bare POST; %zu connection(s)\n", ours,
              ours / least, connections.size());
}

void embed() {
  const ModelServer server({"--dimensions", "1536"});
  const auto backend = must(build_remote_backend(server.profile(BackendKind::kOpenAiCompat)));
  std::vector<std::string> texts;
  for (int i = 0; i < 64; ++i) {
    std::string& text = texts.emplace_back();
    for (int word = 0; word < 2000; ++word) text += std::to_string(i * 2000 + word) + " ";
  }
  must(backend->embed(texts, {}));
  const double ours = cpu_us(20, [&] { must(backend->embed(texts, {})); });
  BarePost bare(server.url() + "/embeddings", to_text(server.requests().back()["body"]));
  const std::string answer = bare.send();
  const double tree = cpu_us(20, [&] { INVARIANT(Json::parse(answer).is_object(), "an object"); });
  std::printf("embed: %.0f us for 64 vectors of 1536, %.2f times a parse into a tree\n", ours,
              ours / tree);
}

void usage() {
  const auto cost_with = [](int calls, size_t* bytes) {
    LlmUsageRegistry registry;
    const LlmCall call{.key = {.provider = "host", .model = "gpt-4o"}, .input_tokens = 10};
    const size_t before = mallinfo2().uordblks + mallinfo2().hblkhd;
    for (int i = 0; i < calls; ++i) registry.record(call);
    *bytes = mallinfo2().uordblks + mallinfo2().hblkhd - before;
    return cpu_us(100'000, [&] { registry.record(call); });
  };
  size_t few_bytes = 0;
  size_t many_bytes = 0;
  const double few = cost_with(1000, &few_bytes);
  const double many = cost_with(1'000'000, &many_bytes);
  std::printf(
      "usage: %.3f us a call with 1,000 in the window, %.2f times that with 1,000,000, "
      "which take %.1f MiB\n",
      few, many / few, static_cast<double>(many_bytes) / (1 << 20));
}

}  // namespace
}  // namespace kelbrant::inference

int main() {
  kelbrant::inference::chat();
  kelbrant::inference::embed();
  kelbrant::inference::usage();
}
