import { fixedFailures } from "../../../common/fixed-failures.ts";

/** Nothing of what a provider has said about its failure gets out with them. */
export const gatewayFailures = fixedFailures("model_gateway", {
  request_invalid: "Model Gateway request is invalid.",
  capability_denied: "Model capability is denied.",
  provider_unavailable: "Model capability has no resolved provider.",
  timeout: "Model provider invocation timed out.",
  provider_failed: "Model provider invocation failed.",
  result_invalid: "Provider result is invalid.",
  structured_output_invalid: "Model structured output is invalid.",
  usage_record_failed: "Model Gateway usage recording failed.",
  stream_unsupported: "Model Gateway stream is unsupported.",
  stream_failed: "Model provider stream failed.",
  stream_result_invalid: "Model stream result is invalid.",
  stream_config_invalid: "Model Gateway stream configuration is invalid.",
  timeout_invalid: "Model Gateway timeout configuration is invalid.",
  retry_invalid: "Model Gateway retry configuration is invalid.",
  retry_backoff_invalid: "Model Gateway retry backoff configuration is invalid.",
  fallback_invalid: "Model Gateway fallback configuration is invalid.",
});
