"""A worker outside of Plivora: turns the text of each waiting task around, and ends when none is left.

All that it knows of Plivora is the description that Plivora gives of its API. It prints what it proves itself with for
each task that it takes, and goes on with the task at the next line of its input.
"""

import json
import sys
from urllib.request import Request, urlopen

address, worker_id = sys.argv[1:]
headers = {"Content-Type": "application/json"}


def send(method, path, body=None):
    data = None if body is None else json.dumps(body).encode()
    with urlopen(Request(address + path, data, headers, method=method.upper())) as answer:
        return json.loads(answer.read() or "null")


operations = {
    operation["operationId"]: (method, path)
    for path, methods in send("get", "/api/v1/openapi.json")["paths"].items()
    for method, operation in methods.items()
}


def call(operation, body, **place):
    method, path = operations[operation]
    return send(method, path.format(workerId=worker_id, **place), body)


enrolled = call("enrollWorker", {"workerId": worker_id, "capabilities": [{"capability": "text.reverse"}]})
access_token = enrolled["credentials"]["access"]["token"]
headers["Authorization"] = f"Bearer {access_token}"
while leased := call("leaseWorkerTask", {}):
    task, lease = leased["task"], leased["lease"]
    print(json.dumps({"accessToken": access_token, "leaseToken": lease["token"]}), flush=True)
    sys.stdin.readline()
    result = {"text": task["payload"]["text"][::-1], "attempt": lease["attempt"]}
    call("completeWorkerTask", {"leaseToken": lease["token"], "result": result}, taskId=task["taskId"])
