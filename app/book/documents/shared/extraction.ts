/** What every reader of a file answers; none throws. */
export interface Extraction {
  text: string;
  /** A word for how the text was got. */
  method: string;
  error?: string;
  /** The first page was read as a picture too. */
  cover?: boolean;
  numpages?: number;
  slides?: number;
  sheets?: number;
}
