import { byId, el } from "../../shell/element.ts";
import { onLanguageChanged, translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { closePopup, focusFirstControl, openPopup } from "../../shell/overlays/popup.ts";
import { libraryStore } from "../../shell/store.ts";
import { availableOptionalFields, type FilterField, isAdded, isInUse } from "./filter-fields.ts";
import { placeBelow } from "./filter-popover.ts";
import { filterText } from "./filter-texts.ts";

/** The menu of the fields that can be added to the filter row, or taken out of it. */
export function bindMoreFieldsMenu(actions: {
  onAdded: (field: FilterField) => void;
  onRemoved: (field: FilterField) => void;
}): void {
  const opener = byId("library-more-fields-btn");
  if (!opener) return;
  const menu = el("div", { id: "library-more-fields-popover", className: "menu", role: "menu", hidden: true });
  document.body.append(menu);
  opener.addEventListener("click", () => {
    if (!menu.hidden) {
      closePopup(menu);
      return;
    }
    render();
    openPopup(menu, { opener, place: () => placeBelow(menu, opener) });
    focusFirstControl(menu);
  });
  onLanguageChanged(render);

  function render(): void {
    menu.setAttribute("aria-label", translate("libraryCommand.moreFields"));
    menu.replaceChildren(
      el("p", { className: "menu-head" }, translate("libraryCommand.moreFields")),
      ...availableOptionalFields(libraryStore.filters).map(fieldItem),
    );
  }

  function fieldItem(field: FilterField): HTMLElement {
    const { filters } = libraryStore;
    const isShown = isAdded(field, filters) || isInUse(field, filters);
    const item = el(
      "button",
      { type: "button", className: "menu-item", role: "menuitemcheckbox", "aria-checked": isShown },
      el("span", { className: isShown ? "check on" : "check" }, icon("check")),
      el("span", { className: "cut" }, filterText(field.stateKey)),
    );
    item.addEventListener("click", () => {
      closePopup(menu);
      if (isShown) actions.onRemoved(field);
      else actions.onAdded(field);
    });
    return item;
  }
}
