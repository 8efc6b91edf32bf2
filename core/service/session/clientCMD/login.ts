import { CMD } from "../../../client/modules/cmd/cmd.ts";
import { isValidEmailAddress } from "../../text.ts";
import type { LoginContext } from "../loginContext.ts";
import { commandLine } from "../wireLine.ts";

/**
 * The application for which the host requests its own tokens. The server refuses tokens for the platform's client type.
 */
export const TOKEN_WHERE = "chat";

/**
 * Returns the login command for each way to log in. These commands are built from the login context and not from
 * arguments of the page, so they aren't in the table of commands.
 */
export const LoginMethods: Record<string, (context: LoginContext) => string> = {
  [CMD.Login]: (context) =>
    context.login &&
    commandLine(
      CMD.cs_login,
      JSON.stringify({
        UIN: -1,
        Nick: "",
        Email: "",
        Pass: context.pass,
        Domain: "",
        ...identifyUser(context.login),
        Style: context.Style || 0,
        onlineState: context.State,
        ServPass: context.ServPass,
      }),
    ),

  [CMD.cs_login_by_token]: (context) =>
    commandLine(CMD.cs_login_by_token, JSON.stringify({ Token: context.Token, Client: TOKEN_WHERE })),

  [CMD.Register]: (context) =>
    context.login &&
    commandLine(
      CMD.cs_register_new_user,
      JSON.stringify({
        Nick: context.login,
        Pass: context.pass,
        Gender: context.Gender,
        Firstname: "",
        Lastname: "",
        Surname: "",
        Avatar: context.Avatar,
        Email: context.Email,
        SecretQuestionNumber: context.SecretQuestionNumber,
        SecretAnswer: context.SecretAnswer,
        ServPass: context.ServPass,
        State: 0,
      }),
    ),
};

/** Returns the field for what the user has typed: a number, an e-mail address, a nick, or a domain and a name. */
function identifyUser(login: string): { UIN?: string; Nick?: string; Email?: string; Domain?: string } {
  // A single character before the separator isn't a domain.
  const separator = ["/", "\\"].find((character) => login.lastIndexOf(character) > 1);
  if (separator) {
    const [Domain = "", Nick = ""] = login.split(separator);
    return { Domain, Nick };
  }
  if (isValidEmailAddress(login)) return { Email: login };
  return /^\d+$/.test(login) ? { UIN: login } : { Nick: login };
}
