import { localCaptchaToken } from '@common/captcha-token';
import { countries, countryByCode } from '@common/countries';
import { currenciesByCountry } from '@common/currencies';
import { isMailAddress } from '@common/mail-address';
import type { NewClubAnswer } from '@common/wire/sign-up';
import { labelsOf } from '../contacts/records';
import { createClubDirectory } from '../contacts/state';
import { refuseUnless, type Paths } from '../handlers';
import { parseForm } from '../shapes';
import { areaState, type Account, type World } from '../world';
import {
  accountWithEmail,
  accountWithNumber,
  checkPassword,
  createUnconfirmedAccount,
  hasPassword,
  setPassword,
} from './accounts';

const MAX_TITLE_LENGTH = 80;

/** The clubs that were created, in case the answer gets lost and the app sends the request again. */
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

/** Creates a new club with its first administrator. */
export const newClubPaths = (world: World): Paths => ({
  'POST /brivel/Club/Create.do': ({ query, fields, userId, language = 'en' }): NewClubAnswer => {
    const words = errorMessages[language];
    const field = (name: string) => (query.get(name) ?? '').trim();
    refuseUnless(
      field('recaptchaToken') === localCaptchaToken('PushCreateClub'),
      'We couldn’t check that you’re a person. Please try again.',
    );
    const made = createdClubsOf(world).get(field('uuid'));
    const wish = JSON.stringify(['title', 'sportCodeId', 'singleTeam', 'teamName'].map(field));
    // The first answer got lost, and the founder has changed the form since. So create the club that they want now.
    const isOther = made?.wish !== wish && made?.answer.newClubBean?.currentUserAccountId === userId;
    if (made && !isOther)
      return correctPhoneNumber(world, made.answer, field('mobileNumber'), words.number) ?? made.answer;

    const title = field('title');
    if (title.length < 5 || title.length > MAX_TITLE_LENGTH) {
      return { errorMessage: words.title };
    }

    const email = field('email').toLowerCase();
    const asked = world.accounts.get(userId);
    const known = asked ?? accountWithEmail(world, email);
    const password = fields['password'];
    if (!asked && known && !(password && checkPassword(world, known.userAccountId, password))) {
      const hasOne = hasPassword(world, known.userAccountId);
      const info = `Existing account found in ${hasOne ? 'Corvane' : 'brivel'}`;
      return { requirePassword: true, info };
    }
    if (!known && !isMailAddress(email)) return { errorMessage: words.email, errorField: 'email' };

    const mobileNumber = field('mobileNumber');
    if (belongsToSomebodyElse(world, mobileNumber, known)) {
      return { errorMessage: words.number, errorField: 'mobileNumber' };
    }

    if (made && hasOnlyFounder(world, made.answer)) {
      deleteClub(world, made.answer);
    }
    const creator = known ?? createUnconfirmedAccount(world, email);
    if (!known && password) {
      setPassword(world, creator.userAccountId, password);
    }
    completeFounderDetails(creator, field, mobileNumber);
    const club = findUnusedCode(world, field('club') || 'club');
    const dravoVoucherId = world.nextId('club');
    const countryCode = field('countryCode').toUpperCase();
    world.clubs.set(club, {
      unseen: true,
      dravoVoucherId,
      club,
      addressBookId: 100 + dravoVoucherId,
      title,
      branding: { clubNameNotVisible: false, ...parseForm('branding', field('branding')) },
      // The currency is unknown for some countries. The app asks for it when it is needed.
      currency: currenciesByCountry.get(countryCode) ?? '',
      countryCode,
      sportCodeId: Number(field('sportCodeId')),
      timezone: field('timezone'),
      groupIcon: field('groupIcon'),
      bannerImage: field('bannerImage'),
      websiteDomain: field('websiteDomain'),
      socialHandles: parseForm('socialHandles', field('socialHandles')),
      singleTeam: field('singleTeam') === 'true',
      registrationSettings: { waitingRoom: true },
      editedRegistrationOptions: 0,
      createdDateTimestamp: Date.now(),
      lastEditedTimestamp: Date.now(),
    });
    createClubDirectory(world, club, 100 + dravoVoucherId);
    const member = world.joinClub(club, creator.userAccountId, { isAdministrator: true, isTreasurer: true });
    const onlyTeam = field('singleTeam') === 'true' ? title : field('teamName');
    if (onlyTeam) {
      const team = world.addTeam({ club, name: onlyTeam, kind: 'team', parentId: 0 });
      world.assignToTeam(member, team.teamId, 'Manager');
      for (const label of labelsOf(world, club)) {
        // The team is also a section, because the club’s payments are shown by section.
        if (label.contactLabelId === team.teamId) {
          Object.assign(label, { displayRegistration: true, displayAddressBook: true });
        }
        // In a club with one team, everybody joins that team.
        else if (field('singleTeam') === 'true') {
          label.displayRegistration = false;
        }
      }
    }
    const answer = {
      newClubBean: { club, currentUserAccountId: creator.userAccountId },
      // People who were signed in already have a credential.
      ...(!asked && { userHash: world.createCredential(creator.userAccountId) }),
    };
    if (field('uuid')) {
      createdClubsOf(world).set(field('uuid'), { answer, wish });
    }
    return answer;
  },
});

/** Whether nobody but its founder is in the club. The founder may have left it, too. */
function hasOnlyFounder(world: World, { newClubBean }: NewClubAnswer): boolean {
  const members = world.members(newClubBean?.club ?? '');
  return members.every(({ userAccountId }) => userAccountId === newClubBean?.currentUserAccountId);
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

/** Corrects the founder’s phone number. If it was mistyped, they got no code, and send the form again. */
function correctPhoneNumber(
  world: World,
  { newClubBean }: NewClubAnswer,
  number: string,
  errorMessage: string,
): NewClubAnswer | undefined {
  const creator = world.accounts.get(newClubBean?.currentUserAccountId ?? 0);
  const [first] = creator?.mobiles ?? [];
  if (!first || first.mobileVerified || !number || first.number === number) return undefined;
  if (belongsToSomebodyElse(world, number, creator)) return { errorMessage, errorField: 'mobileNumber' };

  first.number = number;
  return undefined;
}

function belongsToSomebodyElse(world: World, number: string, person?: Account): boolean {
  const owner = number ? accountWithNumber(world, number) : undefined;
  return !!owner && owner !== person;
}

function completeFounderDetails(
  creator: Account,
  field: (name: string) => string,
  mobileNumber: string,
): void {
  creator.firstName ||= field('firstName');
  creator.lastName ||= field('lastName');
  const country =
    countries.find(({ id }) => id === Number(field('countryId'))) ?? countryByCode(field('countryCode'));
  if (country && !creator.countryId) {
    Object.assign(creator, { countryId: country.id, countryName: country.name });
  }
  const isKnown = creator.mobiles.some(({ number }) => number === mobileNumber);
  if (mobileNumber && !isKnown) {
    creator.mobiles.unshift({ number: mobileNumber, mobileVerified: false });
  }
}

/** Returns an unused code for a club. Names may be the same, but codes must differ. */
function findUnusedCode(world: World, wanted: string): string {
  const plain = wanted.replace(/[^a-z0-9]/g, '') || 'club';
  let code = plain;
  for (let next = 2; !world.isClubCodeAvailable(code); next++) {
    code = `${plain}${next}`;
  }
  return code;
}
