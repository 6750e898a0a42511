import { Failure } from "../../../common/failure.ts";
import { textOf } from "../../../common/product/loose-values.ts";
import type { MakerWorldAccounts, Region } from "./accounts.ts";
import { type BambuApi, readJson } from "./bambu-api.ts";

interface SignInServices extends MakerWorldAccounts, BambuApi {}

const LOGIN = "/v1/user-service/user/login";
const SEND_CODE = "/v1/user-service/user/sendemail/code";

const failure = (statusCode: number, message: string, code: string) =>
  new Failure(statusCode, message, { code: `MAKERWORLD_${code}` });
const inputRequired = () => failure(400, "Email and password are required.", "LOGIN_INPUT_REQUIRED");
const loginFailed = () => failure(401, "Unable to sign in. Check your email and password.", "LOGIN_FAILED");
const loginRequestFailed = () => failure(502, "MakerWorld sign-in request failed.", "LOGIN_REQUEST_FAILED");
const codeRequired = () => failure(400, "Verification code is required.", "CODE_REQUIRED");
const notStarted = () => failure(400, "Start sign-in before submitting a verification code.", "LOGIN_NOT_STARTED");
const codeInvalid = () => failure(401, "The verification code is invalid or expired.", "CODE_INVALID");
const verifyRequestFailed = () => failure(502, "MakerWorld verification request failed.", "VERIFY_REQUEST_FAILED");

/** Signs in to a region's account. Answers whether a code is needed that goes to the user by e-mail. */
export async function signIn(
  { bambuRequest, writeAuth }: SignInServices,
  region: Region,
  { email, password }: { email: string; password: string },
): Promise<{ needsCode: boolean }> {
  if (!email || !password) throw inputRequired();
  return orFail(loginRequestFailed, async () => {
    const answer = await bambuRequest(region, LOGIN, { body: { account: email, password } });
    const { accessToken, refreshToken, loginType } = readJson(answer.body);
    if (accessToken) {
      writeAuth(region, { email, accessToken: textOf(accessToken), refreshToken: textOf(refreshToken) });
      return { needsCode: false };
    }
    if (loginType !== "verifyCode") throw loginFailed();
    // The former account stays until the code is on its way.
    const { status } = await bambuRequest(region, SEND_CODE, { body: { email, type: "codeLogin" } });
    if (status < 200 || status > 299) throw loginRequestFailed();
    writeAuth(region, { email, pending: true });
    return { needsCode: true };
  });
}

/** Ends a sign-in that waits for a code. A wrong one can be followed by another. */
export async function verifyCode(
  { bambuRequest, readAuth, writeAuth }: SignInServices,
  region: Region,
  code: string,
): Promise<void> {
  if (!code) throw codeRequired();
  const account = readAuth(region);
  if (!account?.isPending || !account.email) throw notStarted();
  const { email } = account;
  await orFail(verifyRequestFailed, async () => {
    const answer = await bambuRequest(region, LOGIN, { body: { account: email, code } });
    const { accessToken, refreshToken } = readJson(answer.body);
    if (!accessToken) throw codeInvalid();
    writeAuth(region, { email, accessToken: textOf(accessToken), refreshToken: textOf(refreshToken) });
  });
}

async function orFail<Result>(requestFailed: () => Failure, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    throw error instanceof Failure ? error : requestFailed();
  }
}
