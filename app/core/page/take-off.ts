const doubleClickMs = 400;
const underWay = new Set<string>();
let takenOffAt = -Infinity;

/**
 * Does what takes a row off its list, once. The next row comes up under the pointer then, where the second half of a double
 * click must not press it. `work` gives false when the row stayed.
 */
export async function takeOff(id: string, work: () => Promise<unknown>): Promise<void> {
  if (underWay.has(id) || performance.now() - takenOffAt < doubleClickMs) return;
  underWay.add(id);
  const stayed = (await work().finally(() => underWay.delete(id))) === false;
  if (!stayed) takenOffAt = performance.now();
}
