/** The card that a record's page has by itself because a field of this type names such records; it shows once one does. */
export const namingCard = (type: string): string => `rc-of-${type}`;
