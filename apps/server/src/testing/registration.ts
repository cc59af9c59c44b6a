import { localCaptchaToken } from '@common/captcha-token';
import type {
  RegistrationPerson,
  RegistrationSaveRequest,
  RegistrationSaveResult,
} from '@common/wire/registration';
import type { PathRequest } from '../handlers';
import { joinPaths } from '../registration/join';
import type { World } from '../world';

const emptyAddress = { address1: '', address2: '', city: '', postCode: '', state: '', occupation: '' };

/** A person in the registration form of the club “saltmarsh”. */
export const registrationPerson = (
  firstName: string,
  lastName: string,
  dateOfBirth: string,
  fields: Partial<RegistrationPerson> = {},
): RegistrationPerson => ({
  firstName,
  lastName,
  fullName: `${firstName} ${lastName}`,
  dateOfBirth,
  email: '',
  gender: '',
  mobileObj: {},
  mobileNumber: '',
  countryName: '',
  countryId: 0,
  registrationLabelIds: [],
  address: { addressBookId: 101, ...emptyAddress },
  ...fields,
});

/** Sends a registration form to the club “saltmarsh”. `userId` is the person who is signed in on the device, or 0. */
export function sendRegistration(
  world: World,
  form: Partial<RegistrationSaveRequest>,
  userId = 0,
): RegistrationSaveResult {
  const registration = JSON.stringify({ uuid: crypto.randomUUID(), club: 'saltmarsh', ...form });
  const fields = { registration, recaptchaToken: localCaptchaToken('SaveRegistration') };
  const save = joinPaths(world)['POST /brivel/Club/SaveRegistration.do']!;
  return save({ fields, userId } as unknown as PathRequest) as RegistrationSaveResult;
}
