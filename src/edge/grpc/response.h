// The HTTP response to one request, as far as it is known, for a transport to send. This is where
// CORS and the translation of gRPC-Web happen: a transport sees only a head, a body and trailers.

#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

#include "edge/grpc/headers.h"
#include "edge/grpc/http.h"
#include "edge/grpc/origins.h"
#include "edge/grpc/outbox.h"
#include "edge/status.h"

namespace kelbrant::edge {

// The head of the answer to a request that could not even be read.
Fields refusal_head(std::string_view http_status);

class Response {
 public:
  // Decides whether the request is a call, and in which dialect it is answered. If it is none (a
  // pre-flight, a wrong method or content type, or a page that may not call), the response is
  // complete at once.
  Response(const RequestHead& request, const Origins& origins);

  // The dialect of the request; nothing if it is not a call.
  std::optional<Dialect> call_dialect() const { return asked_in_; }

  // Begins the response if need be, and moves the replies into it; with a status, ends it.
  void extend(Outbox& replies, const std::optional<Status>& end);

  bool begun() const { return begun_; }
  bool ended() const { return ended_; }

  // Whether the head is all there is. The status of a native call is then among its fields.
  bool head_only() const { return head_only_; }

  // ":status" comes first. The fields of both lists live as long as the response.
  Fields head() const;

  // Nothing unless they follow the body, which only native gRPC has.
  std::optional<Fields> trailers() const;

  Outbox& body() { return body_; }

 private:
  std::string_view http_status_ = "200";
  std::optional<Dialect> asked_in_;
  std::optional<Dialect> dialect_;
  bool begun_ = false;
  bool ended_ = false;
  bool head_only_ = false;
  Outbox body_;
  std::optional<Trailers> trailers_;
};

}  // namespace kelbrant::edge
