/** Puts each plug-in behind those that it needs; besides, the order stays. */
export function dependenciesFirst<Plugin extends { id: string; dependencies: object }>(
  plugins: readonly Plugin[],
): Plugin[] {
  const byId = new Map(plugins.map((plugin) => [plugin.id, plugin]));
  const ordered = new Set<Plugin>();
  const seen = new Set<Plugin>(); // two that need each other would never come to an end
  for (const plugin of plugins) add(plugin);
  return [...ordered];

  function add(plugin: Plugin | undefined): void {
    if (!plugin || seen.has(plugin)) return;
    seen.add(plugin);
    for (const id of Object.keys(plugin.dependencies)) add(byId.get(id));
    ordered.add(plugin);
  }
}
