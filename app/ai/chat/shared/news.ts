/** Something that happened and that the chat can lead to. */
export interface NewsItem {
  /** An answer of the assistant has none. */
  kind?: 'zone' | 'lead' | 'event';
  at?: string;
  title?: string;
  sub?: string;
  entityType?: string;
  entityId?: string;
  /** The zone where it happened. */
  roomId?: string;
  actAt?: string;
}
