import type { PageLink } from '@app/home/data/goto-page.service';
import { escapeMarkup } from '@app/platform/data/markup';

/** The places to which a message to many people can link, each with its code. */
export interface LinkTarget extends PageLink {
  ourUrl: string;
  value: string;
}

export const linkTargets: readonly LinkTarget[] = [
  { ourUrl: 'none', value: 'webAddress' },
  { ourUrl: 'settings:paymentsDue', value: 'payments', appPath: '/app/payments' },
  { ourUrl: 'contact:myProfile', value: 'profile', funcName: 'myProfile' },
  { ourUrl: 'login:guardianCheck', value: 'addGuardian', funcName: 'addGuardian' },
  { ourUrl: 'events:show', value: 'calendar', appPath: '/app/events' },
  { ourUrl: 'settings:membershipInfoStart', value: 'registration', funcName: 'registrationForm' },
  { ourUrl: 'join:team', value: 'joinTeam' },
  { ourUrl: 'email:settings', value: 'emailSettings', appPath: '/app/settings' },
];

/** The link for a notification: the path of a page, or the code of something that the app opens. */
export function notificationLink({ ourUrl, value, appPath }: LinkTarget, team?: number): string | undefined {
  if (value === 'webAddress') return undefined;
  if (value === 'joinTeam') return team ? `${ourUrl}:${team}` : undefined;
  return appPath?.replace('/app/', '') ?? ourUrl;
}

/** Creates a link in a message that opens something in the app. */
export function internalLink(target: string, text: string): string {
  return `<a class="internalLink" data-link="${escapeMarkup(target)}">${escapeMarkup(text)}</a>`;
}

/** Creates a link in a message to a page of the app, such as "/app/fundraising". */
export function pageLink(path: string, text: string): string {
  return `<a class="internalLink" data-href="${escapeMarkup(path)}">${escapeMarkup(text)}</a>`;
}
