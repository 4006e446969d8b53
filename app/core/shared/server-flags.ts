/**
 * How Node runs the server. Its young memory stays small: to sort out a full one of the usual size takes longer than any
 * piece of work may hold the server. So does moving all that is kept closer together, as Node does when little happens.
 * Node keeps the memory that it once had, so it cleans up after each growth by half, before much has gathered.
 * So little young memory is sorted out sooner by one thread than shared among several, which a busy machine makes wait.
 */
export const serverFlags: readonly string[] = [
  '--max-semi-space-size=2',
  '--no-parallel-scavenge',
  '--no-memory-reducer-favors-memory',
  '--heap-growing-percent=50',
];
