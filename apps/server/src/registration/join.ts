import { localCaptchaToken } from '@common/captcha-token';
import { ageOf, hasRefusedPhotos, isAdult } from '@common/members';
import { websiteName } from '@common/site-pages';
import type {
  ChildCheck,
  ClubRegisterData,
  OpenClub,
  RegistrationOption,
  RegistrationSaveRequest,
  RegistrationSaveResult,
  TeamRegistrationData,
} from '@common/wire/registration';
import { areaState } from '../area-state';
import { Contacts, labelsOf } from '../contacts/records';
import { type PathRequest, type Paths, Redirect, refuseUnless, StatusRefusal } from '../handlers';
import type { Language } from '../letters';
import { invitationTexts } from '../members-center/letters';
import { parseForm } from '../shapes';
import { hasConfirmedOwner } from '../sign-up/accounts';
import { toFoundClub } from '../sign-up/clubs';
import { type Account, type Member, type StoredClub, type Team, type World } from '../world';
import { FamilyAccounts } from './family-accounts';
import { currentGroupId, findOpenGroups } from './open-groups';
import { questionsOfClub } from './questions';
import { Registration } from './registration';

interface SavedForm {
  /** The form as it was sent. If exactly the same form arrives again, it gets the same `result`. */
  text: string;
  result: RegistrationSaveResult;
  createdAccounts: readonly Account[];
}

/** The saved registration forms by their id, so that nobody is registered twice if a form is sent again. */
const savedFormsOf = areaState(() => new Map<string, SavedForm>());

/** The paths for people who want to join a club: they look at the club and send the registration form. */
export const joinPaths = (world: World): Paths => ({
  'GET /club/register/?forward=json': ({ subpath: clubCode }): ClubRegisterData => {
    const club = world.clubs.get(clubCode);
    if (!club) throw new StatusRefusal(404, 'We can’t find this club');
    return {
      voucher: publicClubDetails(club),
      registrationLabels: findOpenGroups(labelsOf(world, clubCode)),
    };
  },

  'GET /brivel/Club/TeamRegistration.do': ({ query }) => findTeamOrClub(world, query.get('teamId') ?? ''),

  'POST /brivel/Club/RegistrationOptions.do': ({ query }): RegistrationOption[] => {
    const requestedId = Number(query.get('dravoVoucherId'));
    const club = [...world.clubs.values()].find(({ dravoVoucherId }) => dravoVoucherId === requestedId);
    // People who aren’t members yet can only read the privacy notice.
    const tag = 'Privacy Notice';
    refuseUnless(club && query.get('tag') === tag, 'We can’t find this notice');
    return questionsOfClub(world, club.club).filter((question) => question.tag === tag);
  },

  /** On the real server, these links lead to the app store. Here, they lead to the welcome page. */
  'GET /club/mobile/': ({ subpath }) => new Redirect(`/welcome?club=${encodeURIComponent(subpath)}`),
  'GET /bweb/mobile.jsp': () => new Redirect('/welcome'),
  'GET /bweb/21/bookADemo.jsp': () => new Redirect('/welcome'),

  'GET /drills/utils/terms.jsp': ({ language }) => terms[language],
  'GET /vel/templates/brivel/registration/newUser/userConfirmation': ({ language }) =>
    createWelcomePage(language),

  /** Stands in for the external service that finds the addresses of a postcode. */
  'GET /outside/addresses/find/': ({ subpath: postcode }) => {
    const isPostcode = /^[a-z]{1,2}\d[a-z\d]?\d[a-z]{2}$/i.test(postcode);
    if (!isPostcode) throw new StatusRefusal(404, 'Not found');
    return { addresses: [2, 4, 6, 8].map(createDemoHome) };
  },

  /**
   * Says whether a parent needs a code to register this child. The answer is the same if there is no such child, so
   * that strangers learn nothing.
   */
  'POST /brivel/Club/ChildCheck.do': ({ fields, userId }): ChildCheck => {
    const { club = '', userAccountId } = fields;
    const child = world.accounts.get(Number(userAccountId));
    if (!child) return { needsCode: true };

    const emptyForm: RegistrationSaveRequest = {
      uuid: '',
      club,
      registered: 'other',
      players: [],
      guardians: [],
    };
    const familyAccounts = new FamilyAccounts(world, emptyForm, userId, []);
    return { needsCode: !familyAccounts.canRegisterChild(child) };
  },

  'POST /brivel/Club/SaveRegistration.do': (request) => saveRegistration(world, request),
});

/** Returns what visitors see before they join. The code in the link stands for a team or for a club. */
function findTeamOrClub(world: World, code: string): TeamRegistrationData {
  const team = findLinkedTeam(world, code);
  const club = world.clubs.get(team?.club ?? code);
  refuseUnless(club, 'We can’t find this team');

  const contacts = new Contacts(world, club.club);
  const teamMembers = world
    .members(club.club)
    .filter(({ waiting, roles }) => !waiting && roles.some(({ teamId }) => teamId === team?.teamId));
  const registrationData: TeamRegistrationData = {
    dravoVoucher: toFoundClub(club),
    // Anybody can load this, so it contains no names, and no photos of children or of people who have refused photos.
    members: teamMembers.map((member) => ({ portraitSource: publicPortrait(world, contacts, member) })),
    membersCount: teamMembers.length,
  };
  if (team) {
    const { teamId: contactLabelId, name } = team;
    const label = labelsOf(world, club.club).find((other) => other.contactLabelId === contactLabelId);
    registrationData.contactLabel = { contactLabelId, name, displayTeam: !!label?.displayTeam };
  }
  return registrationData;
}

/** Links to teams contain the team’s id in base 29, which is shorter than a decimal number. */
const TEAM_CODE_BASE = 29;

function findLinkedTeam(world: World, code: string): Team | undefined {
  const isTeamCode = /^[0-9a-s]{1,5}$/i.test(code);
  const linkedTeam = isTeamCode ? world.teams.get(parseInt(code, TEAM_CODE_BASE)) : undefined;
  if (!linkedTeam) return undefined;

  // The link may be on a poster of last season. It leads to the same team in this season.
  const currentTeamId = currentGroupId(labelsOf(world, linkedTeam.club), linkedTeam.teamId);
  return world.teams.get(currentTeamId ?? 0);
}

/** The photo of an adult who hasn’t refused photos. For all others, it is empty. */
function publicPortrait(world: World, contacts: Contacts, member: Member): string {
  if (hasRefusedPhotos(contacts.contactOf(member))) return '';

  const account = world.accounts.get(member.userAccountId);
  // People whose age is unknown may be children.
  const isKnownAdult = !!account?.dob && isAdult(ageOf(account.dob));
  return isKnownAdult && account.hasProfileImage ? account.portraitSource : '';
}

function createDemoHome(houseNumber: number) {
  const street = `${houseNumber} Marsh Lane`;
  const town = 'Saltmarsh';
  const county = 'Essex';
  return {
    line_1: street,
    line_2: '',
    town_or_city: town,
    county,
    country: 'England',
    formatted_address: [street, '', town, county],
  };
}

/** Saves a registration form. If a chosen group doesn’t exist any more, saves nothing and returns “regGroup”. */
function saveRegistration(
  world: World,
  { fields, userId }: PathRequest,
): RegistrationSaveResult | 'regGroup' {
  const text = fields['registration'] ?? '{}';
  const form = parseForm('registration', text);
  const previousForm = savedFormsOf(world).get(form.uuid);
  if (previousForm?.text === text) return previousForm.result;

  // The server emails the addresses in the form, and anybody could enter a stranger’s address. So people who aren’t
  // signed in must pass the captcha.
  const hasPassedCaptcha = fields['recaptchaToken'] === localCaptchaToken('SaveRegistration');
  refuseUnless(userId || hasPassedCaptcha, 'We couldn’t check that you’re a person. Please try again.');
  if (!doChosenGroupsExist(world, form)) return 'regGroup';

  // If the server’s first reply got lost, the family may correct the form and send it again. Then reuse the accounts
  // that the first attempt created, unless somebody has signed in to them in the meantime.
  const previousAccounts = previousForm?.createdAccounts ?? [];
  const reusableAccounts = previousAccounts.filter((account) => !hasConfirmedOwner(world, account));
  const registration = new Registration(world, form, userId, reusableAccounts);
  const result = registration.save();
  const createdAccounts = [...new Set([...reusableAccounts, ...registration.createdAccounts])];
  if (form.uuid) {
    savedFormsOf(world).set(form.uuid, { text, result, createdAccounts });
  }
  return result;
}

function doChosenGroupsExist(world: World, { club, players }: RegistrationSaveRequest): boolean {
  const labels = labelsOf(world, club);
  const chosenGroupIds = players.flatMap(({ registrationLabelIds }) => registrationLabelIds);
  return chosenGroupIds.every((id) => currentGroupId(labels, id));
}

/** The details of a club that anybody may see. Its accounts, addresses and most settings aren’t included. */
function publicClubDetails(club: StoredClub): OpenClub {
  const { addressBookId, bannerImage, countryCode, currency, sportCodeId, timezone } = club;
  const { registrationSettings, editedRegistrationOptions } = club;
  return {
    ...toFoundClub(club),
    websiteDomain: websiteName(club),
    editedRegistrationOptions,
    addressBookId,
    bannerImage,
    countryCode,
    currency,
    sportCodeId,
    timezone,
    registrationSettings,
  };
}

const createWelcomePage = (language: Language) => `<!doctype html><html><body>
<p><img src="!portraitSrc" alt="" width="64" height="64"></p>
<div id="userContent"></div>
<p>${invitationTexts[language].end}</p>
</body></html>`;

const terms: Record<Language, string> = {
  en: `<h2>Terms and conditions</h2>
<p>These terms are between you and the people who make Brivel. They’re short, because you have a match to get to.</p>
<h3>What you can expect from us</h3>
<p>The app does what it says, and your club’s data stays your club’s. We look after it as if it were our own team sheet.</p>
<h3>What we expect from you</h3>
<p>Use your own name, be kind in the chats, and register children only if you are responsible for them.</p>
<h3>Leaving</h3>
<p>You can leave at any time, and take your data with you.</p>`,
  es: `<h2>Términos y condiciones</h2>
<p>Estas condiciones son entre tú y quienes hacemos Brivel. Son cortas, porque tienes un partido al que llegar.</p>
<h3>Qué puedes esperar de nosotros</h3>
<p>La app hace lo que dice, y los datos de tu club siguen siendo de tu club. Los cuidamos como si fueran nuestra propia alineación.</p>
<h3>Qué esperamos de ti</h3>
<p>Usa tu propio nombre, sé amable en los chats e inscribe a menores solo si eres responsable de ellos.</p>
<h3>Darte de baja</h3>
<p>Puedes irte cuando quieras y llevarte tus datos.</p>`,
};
