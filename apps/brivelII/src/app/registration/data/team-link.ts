import { Environment } from '@common/environment';
import type { TeamRegistrationData } from '@common/wire/registration';

/** Opens the app at a team, or the store for who doesn't have it. */
export function teamLink(code: string): string {
  const { host, iosBundle, appStoreId, androidPackage } = Environment.dynamicLinks;
  const target = `${Environment.webHost}/welcome/joinTeam/${encodeURIComponent(code)}`;
  return `${host}?link=${target}&ibi=${iosBundle}&isi=${appStoreId}&apn=${androidPackage}`;
}

/** A new club gathers its people in a group: its link invites to the club, whatever that group is called. */
export const invitesToClub = ({ contactLabel }: Pick<TeamRegistrationData, 'contactLabel'>): boolean =>
  !contactLabel || contactLabel.displayTeam === false;
