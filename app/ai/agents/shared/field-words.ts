/** A field's key within a sentence: `jobTitle` reads "job title". */
export const wordsOfKey = (key: string): string => key.replace(/(?<=[a-z])(?=[A-Z])|_/g, ' ').toLowerCase();
