import type { Express } from "express";
import { setAssetContractHeader } from "../../../common/asset-contracts.ts";

/** Tells callers of the asset routes which contract they speak, also in answers of routes that come later. */
export function registerAssetContract(app: Express): void {
  app.use("/api/models", (_req, res, next) => {
    setAssetContractHeader(res);
    next();
  });
}
