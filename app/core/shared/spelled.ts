const otherLetters = /(?!\p{Script=Latin})\p{L}/gu;

/**
 * A name from which a key of `a` to `z` and digits can be made: each letter of another script than the Latin one is
 * written as such letters, so that two names don't become one key, or none.
 */
export function spelled(name: string): string {
  return name.toLowerCase().replace(otherLetters, (letter) => letter.codePointAt(0)!.toString(36));
}
