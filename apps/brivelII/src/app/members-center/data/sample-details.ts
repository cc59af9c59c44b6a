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
  const phonePrefix = '0977777777'.slice(0, Math.max(0, PHONE_NUMBER_LENGTH - id.length));
  return {
    firstName: `first${id}`,
    lastName: `last${id}`,
    primaryMob: phonePrefix + id,
    primaryEmail: `${id}.${club}@${mailDomain}`,
    relation: gender?.toLowerCase() === 'male' ? 'Father' : 'Mother',
    occupation: occupation || 'sample occupation',
    postCode: address?.postCode ?? '',
  };
}

const PHONE_NUMBER_LENGTH = 11;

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
  const colonIndex = message.indexOf(':');
  if (colonIndex < 0) return undefined;

  const stepText = message.slice(colonIndex + 1);
  if (stepText.startsWith('/club/register')) {
    if (stepText.includes('privacy')) return 'clubPrivacy';
    if (stepText.includes('page1')) return 'clubPage1';
    return stepText.includes('profile') ? 'adultProfile' : 'clubRegPage';
  }
  if (stepText.includes('/welcome/joinTeam/')) return 'joinTeamLandingPage';

  const matchingStep = stepPatterns.find(([pattern]) => pattern.test(stepText));
  return matchingStep?.[1] ?? '';
}
