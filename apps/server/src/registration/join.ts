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
import { Contacts, labelsOf } from '../contacts/records';
import { type Paths, Redirect, refuseUnless, StatusRefusal } from '../handlers';
import type { Language } from '../letters';
import { invitationTexts } from '../members-center/letters';
import { parseForm } from '../shapes';
import { hasConfirmedOwner } from '../sign-up/accounts';
import { toFoundClub } from '../sign-up/clubs';
import { type Account, areaState, type Member, type StoredClub, type World } from '../world';
import { FamilyAccounts } from './family-accounts';
import { currentGroupId, findOpenGroups } from './open-groups';
import { questionsAndAnswersOf } from './questions';
import { Registration } from './registration';

interface SavedForm {
  text: string;
  result: RegistrationSaveResult;
  /** The accounts that the form has created. */
  createdAccounts: readonly Account[];
}

/** The saved registration forms by their id, so that nobody is registered twice if a form is sent again. */
const savedFormsOf = areaState(() => new Map<string, SavedForm>());

/** The paths for people who want to join a club: they look at the club and send the registration form. */
export const joinPaths = (world: World): Paths => ({
  'GET /club/register/?forward=json': ({ subpath }): ClubRegisterData => {
    const voucher = world.clubs.get(subpath);
    if (!voucher) throw new StatusRefusal(404, 'We can’t find this club');
    return {
      voucher: publicClubDetails(voucher),
      registrationLabels: findOpenGroups(labelsOf(world, subpath)),
    };
  },

  'GET /brivel/Club/TeamRegistration.do': ({ query }): TeamRegistrationData => {
    const code = query.get('teamId') ?? '';
    const linked = /^[0-9a-s]{1,5}$/i.test(code) ? world.teams.get(parseInt(code, 29)) : undefined;
    // The link may be on a poster of last season. It leads to the same team in this season.
    const team = linked && world.teams.get(currentGroupId(labelsOf(world, linked.club), linked.teamId) ?? 0);
    const club = world.clubs.get(team?.club ?? code);
    refuseUnless(club, 'We can’t find this team');
    const contacts = new Contacts(world, club.club);
    const members = world
      .members(club.club)
      .filter(({ waiting, roles }) => !waiting && roles.some(({ teamId }) => teamId === team?.teamId));
    return {
      dravoVoucher: toFoundClub(club),
      ...(team && {
        contactLabel: {
          contactLabelId: team.teamId,
          name: team.name,
          displayTeam: !!labelsOf(world, club.club).find(
            ({ contactLabelId }) => contactLabelId === team.teamId,
          )?.displayTeam,
        },
      }),
      // Anybody can load this, so it contains no names, and no photos of children or of people who have refused photos.
      members: members.map((member) => ({
        portraitSource: hasRefusedPhotos(contacts.contactOf(member)) ? '' : adultPortrait(world, member),
      })),
      membersCount: members.length,
    };
  },

  'POST /brivel/Club/RegistrationOptions.do': ({ query }): RegistrationOption[] => {
    const id = Number(query.get('dravoVoucherId'));
    const club = [...world.clubs.values()].find(({ dravoVoucherId }) => dravoVoucherId === id);
    refuseUnless(club && query.get('tag') === 'Privacy Notice', 'We can’t find this notice');
    return (questionsAndAnswersOf(world).questionsByClub.get(club.club) ?? []).filter(
      ({ tag }) => tag === 'Privacy Notice',
    );
  },

  /** The links for phones on Brivel’s own website lead to the app store in reality, and here to the welcome page. */
  'GET /club/mobile/': ({ subpath }) => new Redirect(`/welcome?club=${encodeURIComponent(subpath)}`),
  'GET /bweb/mobile.jsp': () => new Redirect('/welcome'),
  'GET /bweb/21/bookADemo.jsp': () => new Redirect('/welcome'),

  'GET /drills/utils/terms.jsp': ({ language }) => terms[language],
  'GET /vel/templates/brivel/registration/newUser/userConfirmation': ({ language }) =>
    createWelcomePage(language),

  /** Stands in for the external service that finds the addresses of a postcode. */
  'GET /outside/addresses/find/': ({ subpath }) => {
    if (!/^[a-z]{1,2}\d[a-z\d]?\d[a-z]{2}$/i.test(subpath)) throw new StatusRefusal(404, 'Not found');
    return {
      addresses: [2, 4, 6, 8].map((number) => {
        const home = { line_1: `${number} Marsh Lane`, town_or_city: 'Saltmarsh', county: 'Essex' };
        return {
          ...home,
          line_2: '',
          country: 'England',
          formatted_address: [home.line_1, '', home.town_or_city, home.county],
        };
      }),
    };
  },

  /**
   * Says whether the person needs a code before they can register this child. Only the child’s parents and guardians
   * learn anything from the answer.
   */
  'POST /brivel/Club/ChildCheck.do': ({ fields, userId }): ChildCheck => {
    const { club = '', userAccountId } = fields;
    const child = world.accounts.get(Number(userAccountId));
    const empty: RegistrationSaveRequest = {
      uuid: '',
      club,
      registered: 'other',
      players: [],
      guardians: [],
    };
    return { needsCode: !child || !new FamilyAccounts(world, empty, userId, []).canRegisterChild(child) };
  },

  'POST /brivel/Club/SaveRegistration.do': ({ fields, userId }): RegistrationSaveResult | 'regGroup' => {
    const text = fields['registration'] ?? '{}';
    const asked = parseForm('registration', text);
    const before = savedFormsOf(world).get(asked.uuid);
    if (before?.text === text) return before.result;

    // The form makes the server write to addresses that anybody can type. So people who aren’t signed in must pass the
    // captcha.
    const isPerson = fields['recaptchaToken'] === localCaptchaToken('SaveRegistration');
    refuseUnless(userId || isPerson, 'We couldn’t check that you’re a person. Please try again.');
    const labels = labelsOf(world, asked.club);
    const groups = asked.players.flatMap(({ registrationLabelIds }) => registrationLabelIds);
    // If a group doesn’t exist any more, nothing is saved, and the person can choose again.
    if (groups.some((id) => !currentGroupId(labels, id))) return 'regGroup';

    // The answer to an earlier attempt may have got lost, and the family may have changed the form since. Accounts that
    // somebody has signed in to meanwhile aren’t reused without a new proof.
    const sent = before?.createdAccounts.filter((one) => !hasConfirmedOwner(world, one)) ?? [];
    const registration = new Registration(world, asked, userId, sent);
    const result = registration.save();
    const people = [...new Set([...sent, ...registration.createdAccounts])];
    if (asked.uuid) {
      savedFormsOf(world).set(asked.uuid, { text, result, createdAccounts: people });
    }
    return result;
  },
});

/** The details of a club that anybody may see. Its accounts, addresses and most settings aren’t included. */
function publicClubDetails(club: StoredClub): OpenClub {
  const { addressBookId, bannerImage, countryCode, currency, sportCodeId, timezone } = club;
  const { registrationSettings, editedRegistrationOptions } = club;
  const more = {
    websiteDomain: websiteName(club),
    editedRegistrationOptions,
    addressBookId,
    bannerImage,
    countryCode,
    currency,
    sportCodeId,
    timezone,
  };
  return { ...toFoundClub(club), ...more, registrationSettings };
}

function adultPortrait(world: World, { userAccountId }: Member): string {
  const account = world.accounts.get(userAccountId);
  return account?.hasProfileImage && account.dob && isAdult(ageOf(account.dob)) ? account.portraitSource : '';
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
