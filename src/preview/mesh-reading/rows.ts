/** The given rows of a list of points, one after another. */
export function pickRows(column: Float32Array, rows: ArrayLike<number>): Float32Array<ArrayBuffer> {
  const picked = new Float32Array(rows.length * 3);
  for (let i = 0; i < rows.length; i++) {
    const row = rows[i]! * 3;
    picked[i * 3] = column[row]!;
    picked[i * 3 + 1] = column[row + 1]!;
    picked[i * 3 + 2] = column[row + 2]!;
  }
  return picked;
}
