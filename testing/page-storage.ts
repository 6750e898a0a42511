const { Storage } = globalThis as unknown as { Storage: new () => object };

/** Node.js 25 and newer have a storage of their own, which keeps nothing here and hides the test browser's. */
for (const name of ["localStorage", "sessionStorage"]) {
  Object.defineProperty(globalThis, name, { value: new Storage(), configurable: true, writable: true });
}
