import { localCaptchaToken } from '@common/captcha-token';
import { MINUTE_MS } from '@common/time';
import type { CodeAnswer, MobileAnswer } from '@common/wire/sign-up';
import { explainWhereCodeWent } from '../contacts/sign-in-changes';
import { refuseUnless, type Paths } from '../handlers';
import type { Account, World } from '../world';
import {
  accountWithNumber,
  addressForCode,
  createProof,
  plainPhoneNumber,
  recordConfirmation,
} from './accounts';
import { createCodeMessage } from './one-time-codes';

/**
 * What a code is for. The server can check a phone number itself, or an external service can do so. That service then
 * issues a code which says that the number is confirmed.
 */
const [answers, answersThere, confirmed] = ['answers ', 'answers there ', 'confirmed '];

/** How long a repeated request gets the same code, if no wrong one was entered meanwhile. */
const REPEAT_INTERVAL_MS = MINUTE_MS;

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

/** The rough borders of some countries: south, north, west and east. The first match counts. */
const countryBorders: [string, number, number, number, number][] = [
  ['IE', 51.3, 54.6, -10.7, -6],
  ['GB', 49.8, 60.9, -8.2, 1.8],
  ['ES', 36, 43.8, -9.3, 3.3],
  ['AU', -44, -10, 112, 154],
  ['US', 24, 49, -125, -66],
];

/** The paths for signing in with a phone number. */
export function phonePaths(world: World): Paths {
  const asked = new Map<string, number>();

  /** Landlines can’t receive text messages. */
  const isLandline = (phone: string) => /^\+44[12]/.test(phone);
  const placeFor = (account: Account, phone: string) =>
    addressForCode(world, account, (isLandline(phone) && account.email.toLowerCase()) || phone);
  /** The purpose of a code that confirms a further number of somebody who is signed in. */
  const adds = (asker: number) => `adds to ${asker} `;

  const prove = (phone: string, proof: string, code: string, asker: number): CodeAnswer => {
    const found = world.redeemCode(proof + phone, code);
    if (found !== 'right') return refusals[found];

    const account = accountWithNumber(world, phone);
    refuseUnless(account, 'There is no account with this phone number');
    const place = placeFor(account, phone);
    const isRight = proof === answers || place === phone || account.userAccountId === asker;
    refuseUnless(isRight, 'We send the codes for this phone number to somebody else');
    recordConfirmation(world, account, proof === answers ? place : phone, asker);
    return createProof(world, account);
  };

  return {
    'GET /brivel/RegisterMobile.do': ({ query, userId, language }): MobileAnswer => {
      refuseUnless(
        query.get('recaptchaToken') === localCaptchaToken('RegisterMobile'),
        'We couldn’t check that you’re a person. Please try again.',
      );
      const phone = plainPhoneNumber(query.get('mobileNumber') ?? '');
      const account = accountWithNumber(world, phone);
      if (!account) return { result: 'unknown' };

      const isAdding = account.userAccountId === userId && !isLandline(phone);
      const place = isAdding ? phone : placeFor(account, phone);
      // For other countries, the app has text messages sent by an external service.
      if (place === phone && query.get('clientSendSMS') === 'true' && !phone.startsWith('+44')) {
        return { clientShouldSMS: true, aLen: 6 };
      }

      const proves = (isAdding ? adds(userId) : answers) + phone;
      const before = asked.get(proves) ?? 0;
      const kept = world.usableCodeLength(proves);
      const sent = place.includes('@') ? { sentEmail: true } : { sentSms: true };
      if (before > Date.now() - REPEAT_INTERVAL_MS && kept) {
        return { previousCodeRequest: before, aLen: kept, ...sent };
      }

      asked.set(proves, Date.now());
      const { code } = world.issueCode(proves, world.nextCodeLength(proves));
      world.outbox.sendMessage(place, createCodeMessage(code, language));
      if (place !== phone && !isLandline(phone)) {
        explainWhereCodeWent(world, account, phone, language);
      }
      return { success: true, aLen: code.length, ...sent };
    },
    'GET /brivel/VerifyMobile.do': ({ query, userId }) => {
      const phone = plainPhoneNumber(query.get('mobileNumber') ?? '');
      const proof = world.issuedCodes.has(adds(userId) + phone) ? adds(userId) : answers;
      return prove(phone, proof, query.get('activationCode') ?? '', userId);
    },
    'GET /brivel/VerifyFirebaseMobile.do': ({ query, userId }) =>
      prove(plainPhoneNumber(query.get('mobileNumber') ?? ''), confirmed, query.get('idToken') ?? '', userId),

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
      return { results: [{ address_components: [{ short_name: country[0], types: ['country'] }] }] };
    },

    // Stands in for the external service that sends and checks codes for the app.
    'POST /outside/identity/v1/accounts:sendVerificationCode': ({ fields, language }) => {
      const phone = plainPhoneNumber(fields['phoneNumber'] ?? '');
      if (!/^\+\d{8,15}$/.test(phone)) return { error: { message: 'INVALID_PHONE_NUMBER' } };

      const { code } = world.issueCode(answersThere + phone, 6);
      const about = language === 'es' ? 'es tu código de verificación de' : 'is your verification code for';
      world.outbox.sendTextMessage(phone, `${code} ${about} Brivel.`);
      return { sessionInfo: phone };
    },
    'POST /outside/identity/v1/accounts:signInWithPhoneNumber': ({ fields }) => {
      const { sessionInfo = '', code = '' } = fields;
      const found = world.redeemCode(answersThere + sessionInfo, code);
      if (found !== 'right') {
        return { error: { message: found === 'wrong' ? 'INVALID_CODE' : 'SESSION_EXPIRED' } };
      }
      return { idToken: world.issueCode(confirmed + sessionInfo, 12).code };
    },
  };
}

/** Makes up a place near the mouth of the Thames. The same address always has the same place. */
function inventPlace(address: string) {
  const number = [...address].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 9973, 7);
  const part = (type: string, long_name: string) => ({ types: [type], long_name, short_name: long_name });
  return {
    address_components: [
      part('route', ['Ferry Lane', 'Mill Street', 'Park Road'][number % 3] ?? ''),
      part('locality', ['Hillside', 'Tolver', 'Port Ellery'][number % 3] ?? ''),
      part('postal_town', 'Saltmarsh'),
      part('administrative_area_level_2', 'Kent'),
      part('country', address.includes('Ireland') ? 'Ireland' : 'England'),
      part('postal_code', `SM${1 + (number % 9)} ${1 + (number % 8)}QX`),
    ],
    geometry: { location: { lat: 51.3 + (number % 200) / 1000, lng: 0.8 + (number % 170) / 1000 } },
  };
}
