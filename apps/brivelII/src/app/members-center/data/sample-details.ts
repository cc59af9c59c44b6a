import type { CurrentUser } from '@common/wire/session';

/**
 * The data of a test member for previews of the registration. It contains the administrator's id, so that they can find
 * this member again.
 */
export function sampleDetails(
  { userAccountId, gender, occupation, address }: CurrentUser,
  club: string,
  mailDomain: string,
) {
  const id = String(userAccountId);
  return {
    firstName: `first${id}`,
    lastName: `last${id}`,
    primaryMob: '0977777777'.slice(0, Math.max(0, 11 - id.length)) + id,
    primaryEmail: `${id}.${club}@${mailDomain}`,
    relation: gender?.toLowerCase() === 'male' ? 'Father' : 'Mother',
    occupation: occupation || 'sample occupation',
    postCode: address?.postCode ?? '',
  };
}

export type PreviewStep =
  | ''
  | 'clubRegPage'
  | 'joinTeamLandingPage'
  | 'clubPrivacy'
  | 'clubPage1'
  | 'adultProfile'
  | 'GuardianModal'
  | 'ConfirmDetails'
  | 'PlayerDetailsOver18'
  | 'GuardianDetails'
  | 'DependantDetails'
  | 'WaitingRoom'
  | 'RegistrationForm';

const events: [text: RegExp, step: PreviewStep][] = [
  [/GuardianModal/, 'GuardianModal'],
  [/PlayerDetailsOver18/, 'PlayerDetailsOver18'],
  [/ConfirmDetails/, 'ConfirmDetails'],
  [/GuardianDetails|AdultDetails/, 'GuardianDetails'],
  [/DependantDetails/, 'DependantDetails'],
  [/WaitingRoom|\/club\/waiting/, 'WaitingRoom'],
  [/RegistrationForm|\/registrationForm\/membership/, 'RegistrationForm'],
];

/** The current step of the registration in the frame. Undefined if the message is about something else. */
export function stepOf(message: string): PreviewStep | undefined {
  const colon = message.indexOf(':');
  if (colon < 0) return undefined;

  const text = message.slice(colon + 1);
  if (text.startsWith('/club/register')) {
    if (text.includes('privacy')) return 'clubPrivacy';
    if (text.includes('page1')) return 'clubPage1';
    return text.includes('profile') ? 'adultProfile' : 'clubRegPage';
  }
  if (text.includes('/welcome/joinTeam/')) return 'joinTeamLandingPage';
  return events.find(([known]) => known.test(text))?.[1] ?? '';
}
