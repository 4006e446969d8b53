type Sendable = string | number | Record<string, string>;

/** The text that runs a function inside a page. It may use nothing from outside itself but its arguments. */
export function pageCode<Given extends Sendable[]>(work: (...given: Given) => unknown, ...given: Given): string {
  return `(${work})(${given.map((value) => JSON.stringify(value)).join(', ')})`;
}
