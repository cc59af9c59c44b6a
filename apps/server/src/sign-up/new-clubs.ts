import { localCaptchaToken } from '@common/captcha-token';
import { countries, countryByCode } from '@common/countries';
import { currenciesByCountry } from '@common/currencies';
import { isMailAddress } from '@common/mail-address';
import type { NewClubAnswer } from '@common/wire/sign-up';
import { areaState } from '../area-state';
import { labelsOf } from '../contacts/records';
import { createClubDirectory } from '../contacts/state';
import { refuseUnless, type Paths } from '../handlers';
import type { Language } from '../letters';
import { parseForm } from '../shapes';
import { type Account, type Member, type StoredClub, type World } from '../world';
import {
  accountWithEmail,
  accountWithNumber,
  checkPassword,
  createUnconfirmedAccount,
  hasPassword,
  setPassword,
} from './accounts';

const MIN_TITLE_LENGTH = 5;
const MAX_TITLE_LENGTH = 80;

/** The clubs that were created, in case the server’s reply gets lost and the app sends the request again. */
const createdClubsOf = areaState(() => new Map<string, { answer: NewClubAnswer; wish: string }>());

const errorMessages = {
  en: {
    title: `A club’s name must have between 5 and ${MAX_TITLE_LENGTH} letters`,
    email: 'This isn’t a valid email address',
    number: 'This phone number belongs to somebody else',
  },
  es: {
    title: `El nombre del club debe tener entre 5 y ${MAX_TITLE_LENGTH} letras`,
    email: 'Esta dirección de correo no es válida',
    number: 'Este número de teléfono es de otra persona',
  },
};

/** Returns a field of the form, or an empty text if it is missing. */
type FormReader = (fieldName: string) => string;

/** The person who creates the club. */
interface Founder {
  email: string;
  password: string | undefined;
  isSignedIn: boolean;
  /** The account that the founder is signed in to, or else the one with the founder’s email address. */
  account: Account | undefined;
}

/** Creates a new club with its first administrator. */
export const newClubPaths = (world: World): Paths => ({
  'POST /brivel/Club/Create.do': ({ query, fields, userId, language = 'en' }): NewClubAnswer => {
    const readField = (name: string) => (query.get(name) ?? '').trim();
    refuseUnless(
      readField('recaptchaToken') === localCaptchaToken('PushCreateClub'),
      'We couldn’t check that you’re a person. Please try again.',
    );
    const requestId = readField('uuid');
    const previous = createdClubsOf(world).get(requestId);
    const wish = JSON.stringify(['title', 'sportCodeId', 'singleTeam', 'teamName'].map(readField));
    const isFounderOfPrevious = previous?.answer.newClubBean?.currentUserAccountId === userId;
    const hasChangedForm = previous?.wish !== wish && isFounderOfPrevious;
    if (previous && !hasChangedForm) {
      const numberError = correctPhoneNumber(world, previous.answer, readField('mobileNumber'), language);
      return numberError ?? previous.answer;
    }

    const email = readField('email').toLowerCase();
    const signedInAccount = world.accounts.get(userId);
    const founder: Founder = {
      email,
      password: fields['password'],
      isSignedIn: !!signedInAccount,
      account: signedInAccount ?? accountWithEmail(world, email),
    };
    const refusal = findRefusal(world, founder, readField, language);
    if (refusal) return refusal;

    // The founder never got a reply to the first request, and has changed the form since. So delete the club of that
    // request, and create the one that the founder wants now.
    if (previous && hasOnlyFounder(world, previous.answer)) {
      deleteClub(world, previous.answer);
    }
    const answer = createClub(world, founder, readField);
    if (requestId) {
      createdClubsOf(world).set(requestId, { answer, wish });
    }
    return answer;
  },
});

/** Returns why the club can’t be created, or undefined if everything is in order. */
function findRefusal(
  world: World,
  founder: Founder,
  readField: FormReader,
  language: Language,
): NewClubAnswer | undefined {
  const texts = errorMessages[language];
  const titleLength = readField('title').length;
  const isTitleValid = titleLength >= MIN_TITLE_LENGTH && titleLength <= MAX_TITLE_LENGTH;
  if (!isTitleValid) return { errorMessage: texts.title };

  const { account, email, isSignedIn } = founder;
  const needsPassword = !!account && !isSignedIn;
  if (needsPassword && !isPasswordRight(world, account, founder.password)) {
    const systemName = hasPassword(world, account.userAccountId) ? 'Corvane' : 'brivel';
    return { requirePassword: true, info: `Existing account found in ${systemName}` };
  }
  if (!account && !isMailAddress(email)) return { errorMessage: texts.email, errorField: 'email' };

  const isNumberTaken = belongsToSomebodyElse(world, readField('mobileNumber'), account);
  return isNumberTaken ? { errorMessage: texts.number, errorField: 'mobileNumber' } : undefined;
}

const isPasswordRight = (world: World, { userAccountId }: Account, password: string | undefined) =>
  !!password && checkPassword(world, userAccountId, password);

/** Creates the club and, if necessary, an account for its founder. */
function createClub(world: World, founder: Founder, readField: FormReader): NewClubAnswer {
  const account = founder.account ?? createFounderAccount(world, founder);
  completeFounderDetails(account, readField);
  const { club, addressBookId } = addClubRecord(world, readField);
  createClubDirectory(world, club, addressBookId);
  const member = world.joinClub(club, account.userAccountId, { isAdministrator: true, isTreasurer: true });
  addFirstTeam(world, member, readField);

  const answer: NewClubAnswer = { newClubBean: { club, currentUserAccountId: account.userAccountId } };
  // People who were signed in already have a credential.
  if (!founder.isSignedIn) {
    answer.userHash = world.createCredential(account.userAccountId);
  }
  return answer;
}

function createFounderAccount(world: World, { email, password }: Founder): Account {
  const account = createUnconfirmedAccount(world, email);
  if (password) {
    setPassword(world, account.userAccountId, password);
  }
  return account;
}

function addClubRecord(world: World, readField: FormReader): StoredClub {
  const club = findUnusedCode(world, readField('club') || 'club');
  const dravoVoucherId = world.nextId('club');
  const countryCode = readField('countryCode').toUpperCase();
  const record: StoredClub = {
    unseen: true,
    dravoVoucherId,
    club,
    addressBookId: 100 + dravoVoucherId,
    title: readField('title'),
    branding: { clubNameNotVisible: false, ...parseForm('branding', readField('branding')) },
    // The currency is unknown for some countries. The app asks for it when it is needed.
    currency: currenciesByCountry.get(countryCode) ?? '',
    countryCode,
    sportCodeId: Number(readField('sportCodeId')),
    timezone: readField('timezone'),
    groupIcon: readField('groupIcon'),
    bannerImage: readField('bannerImage'),
    websiteDomain: readField('websiteDomain'),
    socialHandles: parseForm('socialHandles', readField('socialHandles')),
    singleTeam: readField('singleTeam') === 'true',
    registrationSettings: { waitingRoom: true },
    editedRegistrationOptions: 0,
    createdDateTimestamp: Date.now(),
    lastEditedTimestamp: Date.now(),
  };
  world.clubs.set(club, record);
  return record;
}

/** Creates the first team of a club, if the form names one. The founder becomes its manager. */
function addFirstTeam(world: World, founder: Member, readField: FormReader): void {
  const { club } = founder;
  const isSingleTeamClub = readField('singleTeam') === 'true';
  const teamName = isSingleTeamClub ? readField('title') : readField('teamName');
  if (!teamName) return;

  const { teamId } = world.addTeam({ club, name: teamName, kind: 'team', parentId: 0 });
  world.assignToTeam(founder, teamId, 'Manager');
  for (const label of labelsOf(world, club)) {
    // The team is also a section, because the club’s payments are shown by section.
    if (label.contactLabelId === teamId) {
      Object.assign(label, { displayRegistration: true, displayAddressBook: true });
    }
    // In a club with a single team, everybody joins this team. So nobody can choose another group when they register.
    else if (isSingleTeamClub) {
      label.displayRegistration = false;
    }
  }
}

/** Whether nobody except the founder is in the club. */
function hasOnlyFounder(world: World, { newClubBean }: NewClubAnswer): boolean {
  const founderId = newClubBean?.currentUserAccountId;
  const members = world.members(newClubBean?.club ?? '');
  return members.every(({ userAccountId }) => userAccountId === founderId);
}

/** Deletes a club that nobody has seen yet. */
function deleteClub(world: World, { newClubBean }: NewClubAnswer): void {
  const club = newClubBean?.club ?? '';
  for (const { userAccountId } of world.members(club)) {
    world.leaveClub(club, userAccountId);
  }
  for (const { teamId } of world.teamsOf(club)) {
    world.teams.delete(teamId);
  }
  world.clubs.delete(club);
}

/**
 * Corrects the founder’s phone number. Founders who mistyped their number get no code, and send the form again. Returns
 * an error if the new number belongs to somebody else.
 */
function correctPhoneNumber(
  world: World,
  { newClubBean }: NewClubAnswer,
  newNumber: string,
  language: Language,
): NewClubAnswer | undefined {
  const founder = world.accounts.get(newClubBean?.currentUserAccountId ?? 0);
  const mobile = founder?.mobiles[0];
  const isCorrection = !!newNumber && mobile?.number !== newNumber;
  if (!mobile || mobile.mobileVerified || !isCorrection) return undefined;

  if (belongsToSomebodyElse(world, newNumber, founder)) {
    return { errorMessage: errorMessages[language].number, errorField: 'mobileNumber' };
  }
  mobile.number = newNumber;
  return undefined;
}

function belongsToSomebodyElse(world: World, phoneNumber: string, account: Account | undefined): boolean {
  const owner = phoneNumber ? accountWithNumber(world, phoneNumber) : undefined;
  return !!owner && owner !== account;
}

/** Adds the details from the form that are still missing in the founder’s account. */
function completeFounderDetails(founder: Account, readField: FormReader): void {
  founder.firstName ||= readField('firstName');
  founder.lastName ||= readField('lastName');
  const countryId = Number(readField('countryId'));
  const country = countries.find(({ id }) => id === countryId) ?? countryByCode(readField('countryCode'));
  if (country && !founder.countryId) {
    founder.countryId = country.id;
    founder.countryName = country.name;
  }
  const mobileNumber = readField('mobileNumber');
  const isNumberKnown = founder.mobiles.some(({ number }) => number === mobileNumber);
  if (mobileNumber && !isNumberKnown) {
    founder.mobiles.unshift({ number: mobileNumber, mobileVerified: false });
  }
}

/** Returns an unused code for a club. Several clubs may have the same name, but not the same code. */
function findUnusedCode(world: World, requestedCode: string): string {
  const baseCode = requestedCode.replace(/[^a-z0-9]/g, '') || 'club';
  let code = baseCode;
  for (let suffix = 2; !world.isClubCodeAvailable(code); suffix++) {
    code = `${baseCode}${suffix}`;
  }
  return code;
}
