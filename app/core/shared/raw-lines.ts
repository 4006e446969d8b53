/** `String.raw` for a long pattern: line breaks, and the blanks around them, are no part of it. */
export const rawLines = (...given: Parameters<typeof String.raw>): string => String.raw(...given).replace(/\s*\n\s*/g, '');
