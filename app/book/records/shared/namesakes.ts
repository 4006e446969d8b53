/** The rows of a list that read the same as another of its rows, and so need more to be told by. */
export function namesakes<Row>(rows: readonly Row[], textOf: (row: Row) => string): ReadonlySet<Row> {
  const alike = [...Map.groupBy(rows, textOf).values()];
  return new Set(alike.flatMap((all) => (all.length > 1 ? all : [])));
}
