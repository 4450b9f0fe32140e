"""A web server at the ports 80 and 443 of every address. It tells what it was asked. Its argument is the certificate."""

import http.server
import ssl
import sys
import threading
import time


MOVED = {
    "/moved": "/",
    "/secured": "https://127.0.0.1/",
    "/bared": "http://127.0.0.1/",
    "/away": "http://127.0.0.2/",
    "/circle": "/circle",
}


class Handler(http.server.BaseHTTPRequestHandler):
    def answer(self):
        body = self.rfile.read(int(self.headers.get("Content-Length", 0)))
        text = f"{self.command}|{self.headers['Accept']}|{self.headers['Content-Type']}|".encode() + body
        if self.path == "/huge":
            text = b"x" * (3 << 20)
        if self.path != "/silent":
            self.send_response(404 if self.path == "/missing" else 302 if self.path in MOVED else 200)
            self.send_header("Location", MOVED.get(self.path, "/"))
            if self.path != "/endless":
                self.send_header("Content-Length", len(text))
            self.end_headers()
            self.wfile.write(text)
        if self.path in ("/silent", "/endless"):
            print("waiting", flush=True)
            time.sleep(600)

    do_GET = do_POST = do_DELETE = answer


plain = http.server.ThreadingHTTPServer(("", 80), Handler)
secure = http.server.ThreadingHTTPServer(("", 443), Handler)
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain(sys.argv[1])
secure.socket = context.wrap_socket(secure.socket, server_side=True)
threading.Thread(target=secure.serve_forever).start()
plain.serve_forever()
