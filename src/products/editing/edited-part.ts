/** A change of a product, in the words of the tool that writes it. */
export interface ProductEdit {
  metadata: Record<string, unknown>;
  /** These lose their value before the others get theirs. */
  clearFields?: readonly string[];
}

export interface TakenEdit extends ProductEdit {
  /** Called once the change is stored. What was typed meanwhile stays unsaved. */
  settle(): void;
}

/** A part of the card that is saved by itself. */
export interface EditedPart {
  /** Whether something was changed and not saved yet. */
  isDirty(): boolean;
  /** All changes up to now; null when they can't be saved like that, which the user is then shown. */
  takeEdit(): TakenEdit | null;
}
