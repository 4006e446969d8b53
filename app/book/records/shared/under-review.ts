/** An AI put it up for review: until the user says yes, nobody else learns of it and no rule acts on it. */
export const isUnderReview = (record: object): boolean => Boolean(Reflect.get(record, '_pendingConfirm'));
