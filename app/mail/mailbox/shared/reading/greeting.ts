/** How a letter begins. */
import { rawLines } from '#core/shared/raw-lines.ts';

/** In the languages that the app's users write. Each word is whole: Heike and Hiro are names. */
export const greeting: RegExp = new RegExp(
  rawLines`
    ^(?:
      hi(?:ya)?|hello|heya?|dears?|good (?:morning|afternoon|evening|day)|hallo|moin|servus|guten (?:tag|morgen|abend)|
      sehr geehrte[rs]?|liebe[rs]?|bonjour|salut|ch[eè]re?s?|hola|buen[oa]s(?! aires)|buen d[ií]a|estimad[oa]s?|ciao|gentil[ei]|
      olá|beste|geachte|hej|hei|kära?|kjære|kære|cześć|dzień dobry
    )(?!\p{L})
  `,
  'iu',
);

/** Some people are called by such a word: Cher Wang, Beste Aksoy. A comma tells that they are greeted. */
const alsoNames = /^(?:cher(?! (?:monsieur|madame|mme|client|tous)(?!\p{L}))|beste|hei) [^,!]+$/iu;

/** Whether a line greets somebody, which reads like a name: "Dear Ann". */
export const greetsSomebody = (line: string): boolean => greeting.test(line) && !alsoNames.test(line);

/** Whether nothing but the reader's name was said. */
export const isGreeting = (text: string): boolean =>
  /^\S+(?: \S+){0,5}$/.test(text) && !/[.?]$/.test(text) && (text.endsWith(',') || greeting.test(text));
