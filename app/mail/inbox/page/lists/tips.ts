/** What the verbs of mail in general do; they stand in the top bar or over the conversation. */
export const refreshTip = 'Refresh — reload the inbox view; no mail pull, just re-read what zovira already has';
export const syncTip = 'Sync — pull new mail from your connected account';
export const inviteTip = 'New calendar invite: pick the time, add guests, send';
export const eventsTip =
  'Events — captured from your mail; highlight details in a message and right-click to save; right-click in the composer to insert';
