/** More vertices or triangles than any real mesh has: what claims to have more would only fill the memory. */
export const MAX_MESH_ELEMENTS = 12_000_000;

type Numbers = Float32Array | Float64Array | Uint32Array;

const FIRST_CAPACITY = 3072;

/** A list of number triplets that grows as it is filled. */
export function createTripletList<List extends Numbers>(
  Kind: new (length: number) => List,
  tooLarge: () => Error,
): { add(first: number, second: number, third: number): void; filled(): List } {
  let numbers = new Kind(0);
  let length = 0;
  return { add, filled: () => numbers.subarray(0, length) as List };

  function add(first: number, second: number, third: number): void {
    if (length === numbers.length) grow();
    numbers[length++] = first;
    numbers[length++] = second;
    numbers[length++] = third;
  }

  function grow(): void {
    if (length >= MAX_MESH_ELEMENTS * 3) throw tooLarge();
    const larger = new Kind(Math.max(FIRST_CAPACITY, numbers.length * 2));
    larger.set(numbers);
    numbers = larger;
  }
}
