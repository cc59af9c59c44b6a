import type { PageLink } from '@app/home/data/goto-page.service';

/** Something in the app to which a message to many people can link. */
export interface LinkTarget extends PageLink {
  /** The code of the target in links, such as "settings:paymentsDue". */
  ourUrl: string;
  /** The name of the target in the menu where the sender chooses it. */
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

/** The link of a notification: the path of a page, or a code such as "join:team:123" that the app recognises. */
export function notificationLink(target: LinkTarget, teamId?: number): string | undefined {
  const { ourUrl: linkCode, value: targetName, appPath } = target;
  switch (targetName) {
    case 'webAddress':
      return undefined;
    case 'joinTeam':
      return teamId ? `${linkCode}:${teamId}` : undefined;
    default:
      return appPath?.replace('/app/', '') ?? linkCode;
  }
}
