/*
 * Checks the sample member's contact details and how messages from the preview are matched to
 * steps.
 */
import type { CurrentUser } from '@common/wire/session';
import { expect, it } from 'vitest';
import { createSampleDetails, parsePreviewStep } from './sample-details';

// The prefix fills up what the id lacks: 42 gets nine digits in front, and an id of eleven digits
// gets none.
it.each([
  [42, '09777777742'],
  [123456, '09777123456'],
  [12345678901, '12345678901'],
])('creates a number with eleven digits for %d', (userAccountId, mobile) => {
  const details = createSampleDetails({ userAccountId } as CurrentUser, 'ab', 'sample.test');
  expect(details).toMatchObject({
    primaryMob: mobile,
    primaryEmail: `${userAccountId}.ab@sample.test`,
    postCode: '',
  });
});

// An unknown step after a colon gives an empty text, while a message without a colon gives
// undefined.
it.each([
  ['CHILD:/club/register/ab/profile', 'adultProfile'],
  ['CHILDREADY:/welcome/joinTeam/1k', 'joinTeamLandingPage'],
  ['CHILD:AdultDetails', 'GuardianDetails'],
  ['CHILD:/registrationForm/membership?returnUrl=x', 'RegistrationForm'],
  ['CHILD:/app/dashboard', ''],
  ['something else', undefined],
])('recognises %s as the step %s', (message, step) => expect(parsePreviewStep(message)).toBe(step));
