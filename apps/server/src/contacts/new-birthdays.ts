/*
 * Compares a person's date of birth before and after a change, club by club, and messages those
 * responsible for the child's teams where it differs. The caller takes a snapshot with
 * birthdaysInClubs before saving the change and hands it to reportNewBirthday afterwards, which
 * reads the current dates from the world. Taken after the change, the snapshot would equal the
 * current dates and nothing would be sent.
 */
import { ageOf, fullName, isAdult, normalisedBirthday } from '@common/members';
import { websiteLanguage } from '@common/site-pages';
import type { Session } from '../handlers';
import { type Language, LocaleFormatter, safeName } from '../letters';
import { relativeIdsOf } from '../protection/relatives';
import { notifyAboutMember, teamManagersOrAdministrators } from '../registration/team-requests';
import type { Member, World } from '../world';

interface NewBirthday {
  child: string;
  changedBy: string;
  before: string;
  /** Empty if the birthday was removed. */
  now: string;
}

const messages: Record<Language, (values: NewBirthday) => string> = {
  en: ({ child, changedBy, before, now }) =>
    `${child}’s date of birth has changed. Before: ${before}. Now: ${now || 'unknown'}. Changed by: ${changedBy}. If your league has age limits, please check which date is right.`,
  es: ({ child, changedBy, before, now }) =>
    `La fecha de nacimiento de ${child} ha cambiado. Antes: ${before}. Ahora: ${now || 'desconocida'}. La ha cambiado ${changedBy}. Si vuestra liga tiene límites de edad, comprueba cuál es la correcta.`,
};

/** The birthday that each of a person’s clubs shows. */
export const birthdaysInClubs = (world: World, userAccountId: number): Map<Member, string> =>
  new Map(
    world
      .openedMembershipsOf(userAccountId)
      .map((member) => [member, world.personIn(member.club, userAccountId)?.dob ?? '']),
  );

/**
 * Tells the managers of a child’s teams if the family has changed its birthday. Otherwise, a boy could go on playing
 * with younger children, and the team would be punished for it. Managers who belong to the family don’t count.
 */
export function reportNewBirthday(
  { world, userId, pass }: Pick<Session, 'world' | 'userId' | 'pass'>,
  previousBirthdays: ReadonlyMap<Member, string>,
): void {
  // Being a guardian in one of the clubs is enough: the change is then reported in the other clubs
  // too, even where this user isn't listed as a guardian.
  const isFamily = [...previousBirthdays.keys()].some(
    ({ userAccountId, guardianIds }) => userAccountId === userId || guardianIds.includes(userId),
  );
  if (!isFamily) return;

  const changedById = pass?.recipientId ?? userId;
  for (const [member, previousBirthday] of previousBirthdays) {
    const { club, userAccountId, waiting, roles } = member;
    const clubRecord = world.clubs.get(club);
    const child = world.personIn(club, userAccountId);
    if (!clubRecord || !child || waiting) continue;

    const before = normalisedBirthday(previousBirthday);
    const now = normalisedBirthday(child.dob);
    // One date under age is enough, so a change that turns a child into an adult, or the reverse,
    // is still reported. A birthday entered for the first time isn't, because there is no earlier
    // date to compare.
    const isChild = [previousBirthday, child.dob].some((birthday) => !isAdult(ageOf(birthday)));
    if (!before || before === now || !isChild) continue;

    const language = websiteLanguage(clubRecord);
    const message = messages[language]({
      child: safeName(fullName(child)),
      changedBy: safeName(fullName(world.accounts.get(changedById) ?? {})),
      before: readableDay(before, language),
      now: now && readableDay(now, language),
    });
    const relativeIds = relativeIdsOf(world, club, userAccountId);
    const readerIds = roles.flatMap(({ teamId }) =>
      teamManagersOrAdministrators(world, club, teamId, relativeIds),
    );
    notifyAboutMember(world, member, readerIds, changedById, message);
  }
}

function readableDay(birthday: string, language: Language): string {
  // The parts are day, month and year, while Date.UTC counts months from 0: “7/3/2012” becomes
  // Date.UTC(2012, 2, 7), which is 7 March.
  const [day = 1, month = 1, year = 0] = birthday.split('/').map(Number);
  return new LocaleFormatter(language).day(Date.UTC(year, month - 1, day));
}
