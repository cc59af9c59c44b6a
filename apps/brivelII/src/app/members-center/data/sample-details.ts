import type { CurrentUser } from '@common/wire/session';

/**
 * The data of a test member for previews of the registration. It contains the administrator's id, so that the next
 * preview can find this member again.
 */
export function createSampleDetails(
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

const stepPatterns: [text: RegExp, step: PreviewStep][] = [
  [/GuardianModal/, 'GuardianModal'],
  [/PlayerDetailsOver18/, 'PlayerDetailsOver18'],
  [/ConfirmDetails/, 'ConfirmDetails'],
  [/GuardianDetails|AdultDetails/, 'GuardianDetails'],
  [/DependantDetails/, 'DependantDetails'],
  [/WaitingRoom|\/club\/waiting/, 'WaitingRoom'],
  [/RegistrationForm|\/registrationForm\/membership/, 'RegistrationForm'],
];

/**
 * Reads the current step of the registration from a message that the previewed page has sent. Returns undefined if the
 * message is about something else.
 */
export function parsePreviewStep(message: string): PreviewStep | undefined {
  const colon = message.indexOf(':');
  if (colon < 0) return undefined;

  const text = message.slice(colon + 1);
  if (text.startsWith('/club/register')) {
    if (text.includes('privacy')) return 'clubPrivacy';
    if (text.includes('page1')) return 'clubPage1';
    return text.includes('profile') ? 'adultProfile' : 'clubRegPage';
  }
  if (text.includes('/welcome/joinTeam/')) return 'joinTeamLandingPage';
  return stepPatterns.find(([known]) => known.test(text))?.[1] ?? '';
}
