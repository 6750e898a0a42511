/** What a plug-in that converts files uses of the program. */
export interface ConversionApi {
  models: { get(id: string): Promise<{ files?: AssetFile[] | null }> };
  ui: {
    addContextMenuItem(item: {
      icon: string;
      label: string;
      handler: (target: { modelId: string }) => Promise<void>;
    }): void;
    notify(message: string, type: string): void;
  };
  i18n: { t(key: string): string };
}

interface AssetFile {
  name?: string | null;
  localName?: string | null;
}

interface Conversion {
  icon: string;
  /** How the files are named that can be converted. */
  from: string;
  route: string;
  /** What the keys of the plug-in's texts begin with. */
  texts: string;
  /** The text for an asset without such a file. */
  nothingToConvert: string;
}

/** Has the server convert a file of an asset; the menu of every asset offers it. */
export function offerConversion(api: ConversionApi, conversion: Conversion): void {
  const { icon, from, route, texts, nothingToConvert } = conversion;
  const text = (name: string) => api.i18n.t(`${texts}.${name}`);
  api.ui.addContextMenuItem({ icon, label: text("menuLabel"), handler: ({ modelId }) => convert(modelId) });

  async function convert(modelId: string): Promise<void> {
    const asset = await api.models.get(modelId).catch(() => null);
    if (!asset) return api.ui.notify(text("loadModelFailed"), "error");
    if (!asset.files?.some(isSource)) return api.ui.notify(text(nothingToConvert), "info");
    api.ui.notify(text("converting"), "info");
    const failure = await requestConversion(modelId).catch(() => text("convertFailed"));
    api.ui.notify(failure ?? text("convertDone"), failure ? "error" : "success");
  }

  function isSource({ localName, name }: AssetFile): boolean {
    return (localName || name || "").toLowerCase().endsWith(from);
  }

  /** Answers why it failed, or null. It takes as long as the other program does. */
  async function requestConversion(modelId: string): Promise<string | null> {
    const response = await fetch(route, {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ modelId }),
    });
    if (response.ok) return null;
    const answer = await response.json().catch(() => null);
    return answer?.error || text("convertFailed");
  }
}
