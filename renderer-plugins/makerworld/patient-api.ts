import { pause } from "../shared/pause.ts";
import type { HostApi, Store } from "./host-api.ts";

/** How the program refuses a plug-in that has asked 300 times within a minute. */
const REFUSED_FOR_RATE = "Plugin request rate limit exceeded.";
const PAUSE_MS = 5000;

/**
 * The program's API, which waits and asks again when a request was refused for the rate alone: a few pages of covers are
 * enough to use it up, and downloads would fail then.
 */
export function createPatientApi(api: HostApi): HostApi {
  const { ui, agent, i18n } = api;
  return {
    ui,
    agent,
    i18n,
    models: {
      search: (...given) => patiently(() => api.models.search(...given)),
      get: (...given) => patiently(() => api.models.get(...given)),
      importRemote: (...given) => patiently(() => api.models.importRemote(...given)),
      downloadRemoteFiles: (...given) => patiently(() => api.models.downloadRemoteFiles(...given)),
    },
    network: {
      fetch: (...given) => patiently(() => api.network.fetch(...given)),
      getProxy: () => patiently(() => api.network.getProxy()),
      setProxy: (...given) => patiently(() => api.network.setProxy(...given)),
    },
    storage: {
      ...patientStore(() => api.storage),
      getAll: () => patiently(() => api.storage.getAll()),
      secure: patientStore(() => api.storage.secure),
    },
  };

  function patientStore(store: () => Store): Store {
    return {
      get: (key) => patiently(() => read(store(), key)),
      set: (...given) => patiently(() => store().set(...given)),
      delete: (key) => patiently(() => store().delete(key)),
    };
  }

  /**
   * A refused read looks like a value that isn't there, and the user would seem to be signed out. Reading everything
   * tells whether it was refused; if it was, this minute is over now, and the value can be read.
   */
  async function read(store: Store, key: string): Promise<unknown> {
    const value = await store.get(key);
    if (value !== undefined) return value;
    try {
      await api.storage.getAll();
    } catch (error) {
      if (isRefusedForRate(error)) throw error;
    }
    return store.get(key);
  }
}

async function patiently<Answer>(call: () => Promise<Answer>): Promise<Answer> {
  for (;;) {
    try {
      return await call();
    } catch (error) {
      if (!isRefusedForRate(error)) throw error;
    }
    await pause(PAUSE_MS);
  }
}

function isRefusedForRate(error: unknown): boolean {
  return (error as Error | undefined)?.message === REFUSED_FOR_RATE;
}
