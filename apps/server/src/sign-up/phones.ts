import { localCaptchaToken } from '@common/captcha-token';
import { MINUTE_MS } from '@common/time';
import type { CodeAnswer, MobileAnswer } from '@common/wire/sign-up';
import { areaState } from '../area-state';
import { explainWhereCodeWent } from '../contacts/sign-in-changes';
import { refuseUnless, type PathRequest, type Paths } from '../handlers';
import type { Account, World } from '../world';
import {
  accountWithNumber,
  addressForCode,
  createProof,
  plainPhoneNumber,
  recordConfirmation,
} from './accounts';
import { createCodeMessage } from './one-time-codes';

/** Codes are stored under a prefix and the phone number. This prefix is for codes that our own server sends. */
const SERVER_CODE = 'answers ';

/** The prefix for codes that an external service sends. */
const EXTERNAL_CODE = 'answers there ';

/** The prefix for the proof that the external service returns for a correct code. */
const EXTERNAL_PROOF = 'confirmed ';

/** The prefix for codes with which signed-in people add a phone number to their account. */
const additionCode = (signedInAccountId: number) => `adds to ${signedInAccountId} `;

/** Within this time, no second code is sent to the same number, unless the first one can’t be used any more. */
const REPEAT_INTERVAL_MS = MINUTE_MS;
const EXTERNAL_CODE_LENGTH = 6;
const EXTERNAL_PROOF_LENGTH = 12;

const refusals = {
  wrong: { errorCode: 'BRIVEL-04', errorMessage: 'This code isn’t right' },
  used: {
    errorCode: 'BRIVEL-05',
    errorMessage: 'This code has already been used. Please ask for a new one.',
  },
  old: { errorCode: 'BRIVEL-06', errorMessage: 'This code has expired. Please ask for a new one.' },
  ended: {
    errorCode: 'BRIVEL-08',
    errorMessage: 'You’ve entered too many wrong codes. Please ask for a new one.',
  },
  busy: {
    errorCode: 'BRIVEL-07',
    errorMessage: 'You’ve entered too many wrong codes. Please try again in an hour.',
  },
};

/** The rough borders of some countries, in degrees. A place belongs to the first country that contains it. */
const countryBorders: [countryCode: string, south: number, north: number, west: number, east: number][] = [
  ['IE', 51.3, 54.6, -10.7, -6],
  ['GB', 49.8, 60.9, -8.2, 1.8],
  ['ES', 36, 43.8, -9.3, 3.3],
  ['AU', -44, -10, 112, 154],
  ['US', 24, 49, -125, -66],
];

/** When the last code was sent to each phone number, by the key of the code. */
const codeRequestTimesOf = areaState(() => new Map<string, number>());

/** Landlines can’t receive text messages. */
const isLandline = (phoneNumber: string) => /^\+44[12]/.test(phoneNumber);

/** Where a code for this phone number is sent, if the person isn’t signed in. */
function recipientOfCode(world: World, account: Account, phoneNumber: string): string {
  const email = account.email.toLowerCase();
  const preferredAddress = isLandline(phoneNumber) && email ? email : phoneNumber;
  return addressForCode(world, account, preferredAddress);
}

/** The paths for signing in with a phone number, and stand-ins for two external services. */
export const phonePaths = (world: World): Paths => ({
  'GET /brivel/RegisterMobile.do': (request): MobileAnswer => {
    const { query } = request;
    refuseUnless(
      query.get('recaptchaToken') === localCaptchaToken('RegisterMobile'),
      'We couldn’t check that you’re a person. Please try again.',
    );
    const phoneNumber = plainPhoneNumber(query.get('mobileNumber') ?? '');
    const account = accountWithNumber(world, phoneNumber);
    return account ? sendPhoneCode(world, account, phoneNumber, request) : { result: 'unknown' };
  },
  'GET /brivel/VerifyMobile.do': ({ query, userId }) => {
    const phoneNumber = plainPhoneNumber(query.get('mobileNumber') ?? '');
    const code = query.get('activationCode') ?? '';
    const isAddingNumber = world.issuedCodes.has(additionCode(userId) + phoneNumber);
    const codePrefix = isAddingNumber ? additionCode(userId) : SERVER_CODE;
    return checkPhoneCode(world, phoneNumber, codePrefix, code, userId);
  },
  'GET /brivel/VerifyFirebaseMobile.do': ({ query, userId }) => {
    const phoneNumber = plainPhoneNumber(query.get('mobileNumber') ?? '');
    const proof = query.get('idToken') ?? '';
    return checkPhoneCode(world, phoneNumber, EXTERNAL_PROOF, proof, userId);
  },

  // Stands in for the external service that finds countries and addresses on the map.
  'GET /outside/maps/api/geocode/json': ({ query }) => {
    const address = query.get('address')?.trim();
    if (address) return { results: [inventPlace(address)] };

    const [latitude = 0, longitude = 0] = (query.get('latlng') ?? '').split(',').map(Number);
    const country = countryBorders.find(
      ([, south, north, west, east]) =>
        latitude > south && latitude < north && longitude > west && longitude < east,
    );
    if (!country) return { results: [] };

    const [countryCode] = country;
    return { results: [{ address_components: [{ short_name: countryCode, types: ['country'] }] }] };
  },

  // Stands in for the external service that sends and checks codes for the app.
  'POST /outside/identity/v1/accounts:sendVerificationCode': ({ fields, language }) => {
    const phoneNumber = plainPhoneNumber(fields['phoneNumber'] ?? '');
    const isValid = /^\+\d{8,15}$/.test(phoneNumber);
    if (!isValid) return { error: { message: 'INVALID_PHONE_NUMBER' } };

    const { code } = world.issueCode(EXTERNAL_CODE + phoneNumber, EXTERNAL_CODE_LENGTH);
    const explanation =
      language === 'es' ? 'es tu código de verificación de' : 'is your verification code for';
    world.outbox.sendTextMessage(phoneNumber, `${code} ${explanation} Brivel.`);
    return { sessionInfo: phoneNumber };
  },
  'POST /outside/identity/v1/accounts:signInWithPhoneNumber': ({ fields }) => {
    const { sessionInfo: phoneNumber = '', code = '' } = fields;
    const result = world.redeemCode(EXTERNAL_CODE + phoneNumber, code);
    if (result !== 'right') {
      return { error: { message: result === 'wrong' ? 'INVALID_CODE' : 'SESSION_EXPIRED' } };
    }
    const proof = world.issueCode(EXTERNAL_PROOF + phoneNumber, EXTERNAL_PROOF_LENGTH);
    return { idToken: proof.code };
  },
});

/** Sends a code for a phone number, or tells the app that an external service has to do so. */
function sendPhoneCode(
  world: World,
  account: Account,
  phoneNumber: string,
  { query, userId, language }: PathRequest,
): MobileAnswer {
  const isAddingNumber = account.userAccountId === userId && !isLandline(phoneNumber);
  const recipient = isAddingNumber ? phoneNumber : recipientOfCode(world, account, phoneNumber);
  // Text messages to phones outside Britain are sent by the external service.
  const isBritish = phoneNumber.startsWith('+44');
  const canUseExternalService = query.get('clientSendSMS') === 'true' && recipient === phoneNumber;
  if (canUseExternalService && !isBritish) return { clientShouldSMS: true, aLen: EXTERNAL_CODE_LENGTH };

  const codePrefix = isAddingNumber ? additionCode(userId) : SERVER_CODE;
  const answer = sendCodeUnlessRecent(world, codePrefix + phoneNumber, recipient, language);
  const isSentElsewhere = recipient !== phoneNumber && !isLandline(phoneNumber);
  if (answer.success && isSentElsewhere) {
    explainWhereCodeWent(world, account, phoneNumber, language);
  }
  return answer;
}

/** Sends a code, unless another one was sent a moment ago and can still be used. */
function sendCodeUnlessRecent(
  world: World,
  codeKey: string,
  recipient: string,
  language: PathRequest['language'],
): MobileAnswer {
  const requestTimes = codeRequestTimesOf(world);
  const previousCodeRequest = requestTimes.get(codeKey) ?? 0;
  const previousCodeLength = world.usableCodeLength(codeKey);
  const isRecent = previousCodeRequest > Date.now() - REPEAT_INTERVAL_MS;
  const sentBy = recipient.includes('@') ? { sentEmail: true } : { sentSms: true };
  if (isRecent && previousCodeLength) {
    return { previousCodeRequest, aLen: previousCodeLength, ...sentBy };
  }

  requestTimes.set(codeKey, Date.now());
  const { code } = world.issueCode(codeKey, world.nextCodeLength(codeKey));
  world.outbox.sendMessage(recipient, createCodeMessage(code, language));
  return { success: true, aLen: code.length, ...sentBy };
}

/** Checks a code, and stores that the owner of the account has confirmed the phone number. */
function checkPhoneCode(
  world: World,
  phoneNumber: string,
  codePrefix: string,
  code: string,
  signedInAccountId: number,
): CodeAnswer {
  const result = world.redeemCode(codePrefix + phoneNumber, code);
  if (result !== 'right') return refusals[result];

  const account = accountWithNumber(world, phoneNumber);
  refuseUnless(account, 'There is no account with this phone number');
  const recipient = recipientOfCode(world, account, phoneNumber);
  const isSentByServer = codePrefix === SERVER_CODE;
  const isOwnAccount = account.userAccountId === signedInAccountId;
  const provesOwnership = isSentByServer || isOwnAccount || recipient === phoneNumber;
  refuseUnless(provesOwnership, 'We send the codes for this phone number to somebody else');
  // The server may have sent the code to another address of the account. Then the code confirms that address, and not
  // the phone number.
  const confirmedAddress = isSentByServer ? recipient : phoneNumber;
  recordConfirmation(world, account, confirmedAddress, signedInAccountId);
  return createProof(world, account);
}

/** Makes up a place near the mouth of the Thames. The same address always has the same place. */
function inventPlace(address: string) {
  const seed = [...address].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 9973, 7);
  const streets = ['Ferry Lane', 'Mill Street', 'Park Road'];
  const towns = ['Hillside', 'Tolver', 'Port Ellery'];
  const part = (type: string, name: string) => ({ types: [type], long_name: name, short_name: name });
  return {
    address_components: [
      part('route', streets[seed % streets.length] ?? ''),
      part('locality', towns[seed % towns.length] ?? ''),
      part('postal_town', 'Saltmarsh'),
      part('administrative_area_level_2', 'Kent'),
      part('country', address.includes('Ireland') ? 'Ireland' : 'England'),
      part('postal_code', `SM${1 + (seed % 9)} ${1 + (seed % 8)}QX`),
    ],
    geometry: { location: { lat: 51.3 + (seed % 200) / 1000, lng: 0.8 + (seed % 170) / 1000 } },
  };
}
