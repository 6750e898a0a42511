import { afterEach, expect, test, vi } from "vitest";
import { accountKey, pendingKey, sessionKey } from "../cloud/sessions.ts";
import { startPlugin } from "../host-stand-in.ts";
import type { Region } from "../makerworld.ts";

afterEach(() => vi.useRealTimers());

const PHONE = "13812345678";
const TOKENS = { accessToken: "token", refreshToken: "" };

/** The open drawer with the sign-in form of a region. */
async function openForm(region: Region, method: "password" | "sms" = "password") {
  const { plugin, host } = await startPlugin();
  await plugin._open();
  plugin._showLoginForm(region);
  plugin._setLoginMethod(method);
  const find = <Found extends HTMLElement = HTMLInputElement>(id: string) => plugin._q<Found>(`mwp-${id}`)!;
  const type = (id: string, text: string) => {
    find(id).value = text;
    find(id).dispatchEvent(new Event("input"));
  };
  const submit = (account: string, password = "") => {
    type("email", account);
    type("pw", password);
    find("login-submit").click();
  };
  const confirm = (code: string) => {
    type("code", code);
    find("login-verify").click();
  };
  /** What a step says once it is done. */
  const status = async (step: 1 | 2) => {
    const line = find(`status${step}`);
    await vi.waitFor(() => expect(line.textContent && !line.querySelector(".mwp-spin")).toBe(true));
    return line.textContent;
  };
  /** The cloud answers when the test says so. */
  const holdAnswer = () => {
    let answer = (_reply: object) => {};
    host.outside.mockReturnValue(
      new Promise((resolve) => {
        answer = resolve;
      }),
    );
    return (reply: object) => answer(reply);
  };
  const sent = () => host.outside.mock.calls.map(([url, request]) => [new URL(url).pathname, request!.body]);
  return { plugin, host, find, type, submit, confirm, status, holdAnswer, sent };
}

const passwordAnswers: [answer: object, text: string][] = [
  [{ body: TOKENS }, "loginSuccess"],
  [{ body: { ...TOKENS, tfaKey: "k" } }, "loginFailed"],
  [{ status: 400, body: { code: 2, error: "Incorrect password" } }, "loginFailed"],
  [{ status: 401, body: {} }, "loginFailed"],
  [{ status: 418, body: {} }, "networkError"],
  [{ status: 429, body: {} }, "networkError"],
  [{ status: 503, body: {} }, "networkError"],
  [{ body: "<html>" }, "networkError"],
];
for (const [answer, text] of passwordAnswers) {
  test(`a password that is answered with ${JSON.stringify(answer)} gives ${text}`, async () => {
    const { host, find, submit, status } = await openForm("global");
    host.outside.mockResolvedValue(answer);
    submit("ada@example.org", "secret");
    expect(find("login-submit").disabled).toBe(true);
    expect(await status(1)).toBe(`makerworld.${text}`);
    expect(host.secrets.has(sessionKey("global"))).toBe(text === "loginSuccess");
  });
}

test("the global region may want a code from an e-mail, too; a wrong one can be entered again", async () => {
  const { plugin, host, find, submit, confirm, status, sent } = await openForm("global");
  host.outside.mockResolvedValueOnce({ body: { loginType: "verifyCode" } });
  find("proxy").value = "http://127.0.0.1:7890";
  submit(" ada@example.org ", "secret");
  await vi.waitFor(() => expect(find("step2").hidden).toBe(false));
  expect(host.network.setProxy).toHaveBeenCalledWith("http://127.0.0.1:7890");
  confirm("");
  expect(await status(2)).toBe("makerworld.enterCode");
  host.outside.mockResolvedValueOnce({ status: 400, body: { code: 1 } });
  confirm("111111");
  expect(await status(2)).toBe("makerworld.verifyFailed");
  host.outside.mockResolvedValueOnce({ body: TOKENS });
  confirm("246810");
  expect(await status(2)).toBe("makerworld.loginSuccessBang");
  await vi.waitFor(() => expect([find("login-wrap").hidden, plugin._state.global.loggedIn]).toEqual([true, true]));
  expect(find("gl-email").textContent).toBe("ada@example.org");
  expect(host.stored.has(pendingKey("global"))).toBe(false);
  expect(sent()[1]).toEqual([
    "/v1/user-service/user/sendemail/code",
    JSON.stringify({ email: "ada@example.org", type: "codeLogin" }),
  ]);
});

test("the stored proxy is shown, but never over one that is typed while the accounts are being read", async () => {
  const { plugin, host, find, type } = await openForm("global");
  host.network.getProxy.mockResolvedValue({ proxy: "http://stored.example" });
  const isRead = plugin._checkAuth();
  type("proxy", "http://typed.example");
  await isRead;
  expect(find("proxy").value).toBe("http://typed.example");
  await plugin._checkAuth();
  expect(find("proxy").value).toBe("http://stored.example");
});

test("China sends no code by e-mail, and says what to do instead", async () => {
  const { host, submit, status } = await openForm("china");
  host.outside.mockResolvedValue({ body: { loginType: "verifyCode" } });
  submit(PHONE, "secret");
  expect(await status(1)).toBe("makerworld.useSmsLogin");
  expect(host.outside).toHaveBeenCalledOnce();
});

const departures: ((form: Awaited<ReturnType<typeof openForm>>) => void)[] = [
  ({ plugin }) => plugin._close(),
  ({ find }) => find("region-cn").click(),
  ({ find }) => find("login-cancel").click(),
];
for (const leave of departures) {
  test(`a sign-in that the user has left by ${leave} stores nothing and shows nothing`, async () => {
    const form = await openForm("global");
    const { plugin, host, find, submit, holdAnswer } = form;
    const answer = holdAnswer();
    submit("ada@example.org", "secret");
    await vi.waitFor(() => expect(host.outside).toHaveBeenCalled());
    leave(form);
    answer({ body: TOKENS });
    await new Promise((resolve) => setTimeout(resolve));
    await plugin._open();
    expect([host.secrets.size, plugin._state.global.loggedIn, find("login-submit").disabled]).toEqual([
      0,
      false,
      false,
    ]);
  });
}

const receipts: [reply: object, outcome: "acknowledged" | "unconfirmed" | "rejected"][] = [
  [{ body: {} }, "acknowledged"],
  [{ body: { success: true } }, "acknowledged"],
  [{ body: "" }, "unconfirmed"],
  [{ body: "OK" }, "unconfirmed"],
  [{ body: { message: "sent" } }, "rejected"],
  [{ body: "Please solve the CAPTCHA" }, "rejected"],
  [{ body: " ".repeat(5000) }, "rejected"],
  [{ body: "", headers: { "Content-Type": "text/HTML" } }, "rejected"],
  [{ status: 302, body: {} }, "rejected"],
];
for (const [reply, outcome] of receipts) {
  test(`${JSON.stringify(reply).slice(0, 60)} means that an SMS is ${outcome}`, async () => {
    const { plugin, host } = await openForm("china", "sms");
    host.outside.mockResolvedValue(reply);
    expect(await plugin._requestSmsCode(PHONE)).toBe(outcome);
  });
}

test("one signs in to China by SMS, and the next message has to wait for a minute, whatever happens meanwhile", async () => {
  const { plugin, host, find, submit, confirm, status } = await openForm("china", "sms");
  for (const phone of ["1381234567", "12812345678"]) {
    submit(phone);
    expect(await status(1)).toBe("makerworld.invalidPhone");
  }
  expect(host.outside).not.toHaveBeenCalled();
  vi.useFakeTimers({ toFake: ["performance"] }); // a busy machine would use up some seconds of the minute
  submit(PHONE);
  await vi.waitFor(() => expect(find("step2").hidden).toBe(false));
  find("login-back").click();
  find("method-password").click();
  expect([find("login-submit").textContent, find("login-submit").disabled]).toEqual(["makerworld.nextBtn", false]);
  find("method-sms").click();
  expect(find("login-submit").textContent).toMatch(/^makerworld.smsRetryIn (59|60)$/);
  expect(find("login-submit").disabled).toBe(true);

  plugin._smsNextSendAt = 0;
  submit(PHONE);
  await vi.waitFor(() => expect(find("step2").hidden).toBe(false));
  confirm("12345");
  expect(await status(2)).toBe("makerworld.invalidSmsCode");
  host.outside.mockResolvedValueOnce({ body: { ...TOKENS, accessToken: "" } });
  confirm("246810");
  expect(await status(2)).toBe(
    "makerworld.authChallengeRequired — makerworld.authReasonTokenMissing [AUTH_TOKEN_MISSING]",
  );
  host.outside.mockResolvedValueOnce({ body: TOKENS });
  confirm("246810");
  await vi.waitFor(() => expect(find("cn-email").textContent).toBe(PHONE));
  expect([find("login-wrap").hidden, host.stored.get(accountKey("china"))]).toMatchObject([true, { email: PHONE }]);
});

test("a code that was perhaps sent can be entered for two minutes, for that number alone", async () => {
  const { host, find, type, submit } = await openForm("china", "sms");
  vi.useFakeTimers();
  host.outside.mockResolvedValue({ body: "" });
  const isOffered = () => !find("sms-received").hidden;
  const send = async () => {
    submit(PHONE);
    await vi.advanceTimersByTimeAsync(0);
    expect(isOffered()).toBe(true);
  };
  await send();
  type("email", "13812345679");
  expect(isOffered()).toBe(false);
  await vi.advanceTimersByTimeAsync(60_000);
  await send();
  await vi.advanceTimersByTimeAsync(119_000);
  expect(isOffered()).toBe(true);
  await vi.advanceTimersByTimeAsync(1000);
  expect(isOffered()).toBe(false);
  await send();
  find("sms-received").click();
  expect([find("step2").hidden, find("code-hint").textContent]).toEqual([false, "makerworld.enterSmsCodeHint"]);
});

test("a form that was left open at its code asks for a new one when the drawer opens again", async () => {
  const { plugin, find, submit, status } = await openForm("china", "sms");
  submit(PHONE);
  await vi.waitFor(() => expect(find("step2").hidden).toBe(false));
  plugin._close();
  await plugin._open();
  expect([find("step1").hidden, find("login-submit").disabled]).toEqual([false, false]);
  find("login-submit").click();
  expect(await status(1)).toBe("makerworld.smsCooldown");
});

test("a drawer that is closed while an SMS is being sent doesn't come back with a button that rests for ever", async () => {
  const { plugin, host, find, submit, status, holdAnswer } = await openForm("china", "sms");
  const answer = holdAnswer();
  submit(PHONE);
  await vi.waitFor(() => expect(host.outside).toHaveBeenCalled());
  plugin._close();
  answer({});
  await vi.waitFor(() => expect(plugin._smsSending).toBe(false));
  await plugin._open();
  expect(find("login-submit")).toMatchObject({ disabled: false, textContent: "makerworld.sendSms" });
  find("login-submit").click();
  expect(await status(1)).toBe("makerworld.smsCooldown");
});

test("signing out asks first, and leaves the other region signed in", async () => {
  const { plugin, host } = await startPlugin({ signedIn: ["global", "china"] });
  await plugin._open();
  const press = (label: string) => {
    plugin._q("mwp-gl-btn")!.click();
    const question = plugin._panel!.querySelector("[aria-labelledby=mwp-question]")!;
    expect(question.textContent).toContain("makerworld.logoutConfirmGlobal ada@global.example");
    [...question.querySelectorAll("button")].find((button) => button.textContent === label)!.click();
  };
  press("common.cancel");
  press("makerworld.logoutBtn");
  await vi.waitFor(() => expect(plugin._activeRegion()).toBe("china"));
  expect([...host.secrets.keys(), ...host.stored.keys()]).toEqual([sessionKey("china"), accountKey("china")]);
});

const ownAddresses: [answer: object, notice: string, type: string][] = [
  [{ body: { country: "DE", ip: "203.0.113.7" } }, "makerworld.proxyOk DE 203.0.113.7", "success"],
  [{ body: { country: "CN", ip: "203.0.113.7" } }, "makerworld.proxyNotUsed 203.0.113.7", "warning"],
  [{ body: "<title>Hotel</title>" }, "makerworld.detectFailed makerworld.networkError", "error"],
];
for (const [answer, notice, type] of ownAddresses) {
  test(`the proxy test answers ${notice}`, async () => {
    const { plugin, host } = await startPlugin();
    await plugin._open();
    host.outside.mockResolvedValue(answer);
    plugin._q("mwp-proxy-btn")!.click();
    await vi.waitFor(() => expect(host.ui.notify).toHaveBeenCalledWith(notice, type));
    expect(plugin._q<HTMLButtonElement>("mwp-proxy-btn")).toMatchObject({ disabled: false });
  });
}

for (const method of ["password", "sms"] as const) {
  test(`once a session couldn't be put back, nobody is asked about a ${method} any more`, async () => {
    const { plugin, host, submit, confirm, status } = await openForm("china", method);
    plugin._authStorageFault = true;
    submit(PHONE, "secret");
    expect(await status(1)).toBe("makerworld.authRecoveryRequired");
    confirm("246810");
    expect(await status(2)).toBe("makerworld.authRecoveryRequired");
    expect(host.outside).not.toHaveBeenCalled();
  });
}
