/** The two dots of the app mark: green for new shares, red for an update. */
export interface NotifyState {
  green: boolean;
  red: boolean;
  count: number;
  updateVersion: string;
}
export interface NotifyStatus {
  latestShareAt?: string;
  unread?: number;
  appUpdate?: { available?: boolean; version?: string };
}

export function resolveNotifyState(status: NotifyStatus, cursor: { lastSeenShareAt?: string }): NotifyState {
  const { latestShareAt = '', unread = 0, appUpdate } = status;
  return {
    green: latestShareAt ? latestShareAt > (cursor.lastSeenShareAt ?? '') : unread > 0,
    red: appUpdate?.available === true,
    count: unread,
    updateVersion: appUpdate?.version ?? '',
  };
}
