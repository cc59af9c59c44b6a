import { Environment } from '@common/environment';
import type { TeamRegistrationData } from '@common/wire/registration';

/** A link that opens the team in the app, or the app store if the app isn't installed. */
export function teamLink(code: string): string {
  const { host, iosBundle, appStoreId, androidPackage } = Environment.dynamicLinks;
  const target = `${Environment.webHost}/welcome/joinTeam/${encodeURIComponent(code)}`;
  return `${host}?link=${target}&ibi=${iosBundle}&isi=${appStoreId}&apn=${androidPackage}`;
}

/**
 * Whether the link invites people to the whole club. New clubs have a group for all members, which stands for the club.
 */
export const invitesToClub = ({ contactLabel }: Pick<TeamRegistrationData, 'contactLabel'>): boolean =>
  !contactLabel || contactLabel.displayTeam === false;
