/*
 * Guards routes by scope, using the principal that an earlier layer must have put into
 * `req.context`. `requireScope` makes a handler that first asks `requirePrincipal` for a trusted
 * caller and then looks for the scope, so an unknown caller gets 401 and a known one without the
 * scope 403.
 */
import type { Request, RequestHandler } from "express";
import { AppError } from "../../common/app-error.ts";
import type { Principal } from "./principal.ts";
import type {} from "./request-context.ts";
import type { Scope } from "./scopes.ts";

const authenticationRequired = () =>
  new AppError({ code: "authentication_required", message: "Authentication is required.", status: 401 });
const scopeForbidden = (scope: Scope) =>
  new AppError({
    code: "scope_forbidden",
    message: "The authenticated principal does not have the required scope.",
    status: 403,
    details: { required: [scope], missing: [scope] },
  });

/** Lets only those callers of the versioned API pass that have the scope. */
export function requireScope(scope: Scope): RequestHandler {
  // Both refusals are thrown synchronously, which Express hands to its error handlers.
  return (req, _res, next) => {
    if (!requirePrincipal(req).scopes.includes(scope)) throw scopeForbidden(scope);
    next();
  };
}

/** The caller, who must be known. */
export function requirePrincipal({ context }: Request): Principal {
  // A request without a context fails here too, just like an untrusted principal.
  if (!context?.principal.trusted) throw authenticationRequired();
  return context.principal;
}
