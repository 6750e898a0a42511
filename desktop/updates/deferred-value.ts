const NOTHING = Symbol("nothing");

/** A value that is made when it is first read. A failure leaves nothing behind, so the next reader tries again. */
export class DeferredValue<Value> {
  #produce: (() => Value) | null;
  #value: Value | typeof NOTHING = NOTHING;

  constructor(produce: () => Value) {
    if (typeof produce !== "function") throw new TypeError("DEFERRED_FACTORY_REQUIRED");
    this.#produce = produce;
  }

  get hasValue(): boolean {
    return this.#value !== NOTHING;
  }

  get value(): Value {
    if (this.#value === NOTHING) {
      const produce = this.#produce!;
      this.value = produce();
    }
    return this.#value as Value;
  }

  set value(value: Value) {
    this.#value = value;
    this.#produce = null;
  }
}
