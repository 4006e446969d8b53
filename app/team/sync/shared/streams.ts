/** One sealed item of an organization's stream, as the relay gives it out. */
export interface TeamItem {
  /** Its place in the stream; keys sort by age. */
  key: string;
  /** Who sent it, as the relay vouches. */
  installId: string;
  id: string;
  t: number;
  ct: string;
}

export type TeamStream = 'journal' | 'records';

/** Somebody who must not be written to: the hash of their address, and a sealed `Stop`. */
export interface TeamStop {
  key: string;
  k: string;
  v: string;
}
export interface Stop {
  status: string;
  t: number;
}
