import { activity } from "./activity.ts";
import { assistant } from "./assistant.ts";
import { assistantSettings } from "./assistant-settings.ts";
import { browser } from "./browser.ts";
import { detail } from "./detail.ts";
import { exportToComputer } from "./export.ts";
import { importDialog } from "./import-dialog.ts";
import { importPlan } from "./import-plan.ts";
import { importRuns } from "./import-runs.ts";
import { importSources } from "./import-sources.ts";
import { library } from "./library.ts";
import { libraryFilters } from "./library-filters.ts";
import { mainScreen } from "./main-screen.ts";
import { makerworld } from "./makerworld.ts";
import { modelActions } from "./model-actions.ts";
import { pageDocument } from "./page-document.ts";
import { plugins } from "./plugins.ts";
import { productCard } from "./product-card.ts";
import { productPackage } from "./product-package.ts";
import { settings } from "./settings.ts";
import { settingsWindow } from "./settings-window.ts";
import { shell } from "./shell.ts";
import { sidebar } from "./sidebar.ts";
import { sourceHealth } from "./source-health.ts";
import { viewer } from "./viewer.ts";

const texts = {
  ...activity,
  ...assistantSettings,
  ...assistant,
  ...browser,
  ...detail,
  ...exportToComputer,
  ...importDialog,
  ...importPlan,
  ...importRuns,
  ...importSources,
  ...libraryFilters,
  ...library,
  ...mainScreen,
  ...makerworld,
  ...modelActions,
  ...pageDocument,
  ...plugins,
  ...productCard,
  ...productPackage,
  ...settingsWindow,
  ...settings,
  ...shell,
  ...sidebar,
  ...sourceHealth,
  ...viewer,
};

/** A key of the tables, such as "sidebar.renameTitle". */
export type TextKey = keyof typeof texts;

type Table<Column extends 0 | 1> = { readonly [Key in TextKey]: (typeof texts)[Key][Column] };

/**
 * The wording of every key in each language: a text, or a function that builds one from positional arguments. Plug-ins
 * show them, too, so a key that the page has no use for isn't superfluous.
 */
export const translationTables: { readonly en: Table<0>; readonly zh: Table<1> } = { en: column(0), zh: column(1) };

function column<Column extends 0 | 1>(index: Column): Table<Column> {
  return Object.fromEntries(Object.entries(texts).map(([key, wordings]) => [key, wordings[index]])) as Table<Column>;
}
