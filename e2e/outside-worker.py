"""A worker outside of Plivora: turns the text of each waiting task around, and ends when none is left.

It prints the token of each task that it takes, and goes on with the task at the next line of its input.
"""

import json
import sys
from urllib.request import Request, urlopen

address, worker_id = sys.argv[1:]


def post(path, body):
    request = Request(f"{address}/api/workers/{path}", json.dumps(body).encode(), {"Content-Type": "application/json"})
    with urlopen(request) as answer:
        return json.loads(answer.read() or "null")


post("register", {"workerId": worker_id, "capabilities": [{"capability": "text.reverse"}]})
while leased := post(f"{worker_id}/lease", {}):
    token = leased["lease"]["token"]
    print(token, flush=True)
    sys.stdin.readline()
    result = {"text": leased["task"]["payload"]["text"][::-1], "attempt": leased["lease"]["attempt"]}
    post(f"{worker_id}/tasks/{leased['task']['taskId']}/complete", {"leaseToken": token, "result": result})
