const ofFreeAddress = /^(?:https?:\/\/)?([^/.:?#]+)\.(?:web\.app|firebaseapp\.com)(?:[/:?#]|$)/;

/** The name of a hosting site, also when its whole address was pasted. What can't be one stays, so that the check says so. */
export function siteNameFrom(text: string): string {
  const given = text.trim().toLowerCase();
  return (ofFreeAddress.exec(given)?.[1] ?? given).slice(0, 100);
}

const wellFormed = /^[a-z][a-z0-9-]{4,28}[a-z0-9]$/;

/** The project id in whatever the user pastes: an address of the console or of the site, or the id itself. Empty when there is none. */
export function projectFrom(text: string): string {
  const given = text.trim().toLowerCase();
  const found = /\/project\/([^/?#]+)/.exec(given) ?? /[?&]project=([^&#]+)/.exec(given) ?? ofFreeAddress.exec(given);
  const id = found?.[1] ?? given;
  return wellFormed.test(id) ? id : '';
}

export interface ConsoleLinks {
  project: string;
  firebase: string;
  hosting: string;
  newServiceAccount: string;
  serviceAccounts: string;
  roles: string;
  hostingApi: string;
}

/** Where the user sets hosting up; without a project the pages let them choose one. */
export function consoleLinks(given: string): ConsoleLinks {
  const project = projectFrom(given);
  const firebase = 'https://console.firebase.google.com/';
  const cloud = (path: string): string => `https://console.cloud.google.com${path}${project && `?project=${project}`}`;
  return {
    project,
    firebase,
    hosting: project ? `${firebase}project/${project}/hosting` : firebase,
    newServiceAccount: cloud('/iam-admin/serviceaccounts/create'),
    serviceAccounts: cloud('/iam-admin/serviceaccounts'),
    roles: cloud('/iam-admin/iam'),
    hostingApi: cloud('/apis/library/firebasehosting.googleapis.com'),
  };
}
