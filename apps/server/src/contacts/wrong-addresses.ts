import { fullName } from '@common/members';
import { type Described, hasSimilarFirstName, haveCommonLastName } from '@common/same-person';
import { websiteLanguage } from '@common/site-pages';
import { type Language, safeName, type Sender } from '../letters';
import {
  notifyAboutMember,
  notifyTeamManagers,
  teamManagersOrAdministrators,
} from '../registration/team-requests';
import type { Member } from '../world';

// If a club types a wrong address for a child, a stranger gets the invitation, and nobody in the family hears of it. So
// the managers of the child’s teams are told who has opened it. If a team has no manager, the administrators are told.

type Message = (reader: string, entered: string) => string;

const messages: Record<'guardian' | 'otherPerson', Record<Language, Message>> = {
  guardian: {
    en: (reader, entered) =>
      `${reader} now looks after ${entered} in the app. If you don’t know them, the club may have typed a wrong address. An administrator can remove them in ${entered}’s profile.`,
    es: (reader, entered) =>
      `${reader} ya responde por ${entered} en la app. Si no conoces a esta persona, quizá el club apuntó un correo equivocado. Un administrador puede quitarla en el perfil de ${entered}.`,
  },
  otherPerson: {
    en: (reader, entered) =>
      `The club has entered ${entered}, but ${reader} has opened the invitation and says “This is me”. If these are two people, please ask an administrator to remove ${reader}, and to enter ${entered} again.`,
    es: (reader, entered) =>
      `El club apuntó a ${entered}, pero ${reader} abrió la invitación y dice «Soy yo». Si son dos personas, pide a un administrador que quite a ${reader} y vuelva a apuntar a ${entered}.`,
  },
};

/** Says who has become the first guardian of a child through an address that the club has typed. */
export function reportFirstGuardian(sender: Sender, child: Member, guardianId: number): void {
  const { world, club } = sender;
  const guardian = world.membership(club, guardianId);
  const guardianRecord = world.personIn(club, guardianId);
  const childRecord = world.personIn(club, child.userAccountId);
  if (!guardian || !guardianRecord || !childRecord) return;

  // Most parents share a name with their child. So that the others stand out, these are only listed as new people.
  if (haveCommonLastName(guardianRecord, childRecord)) {
    const teamIds = child.roles.map(({ teamId }) => teamId);
    notifyTeamManagers(world, guardian, teamIds, 'joined');
    return;
  }
  tellManagers(sender, child, guardian, messages.guardian, guardianRecord, childRecord);
}

/** Says that somebody with another name is the person whom the club has entered. */
export function reportOtherName(sender: Sender, member: Member, entered: Described, own: Described): void {
  if (!hasSimilarFirstName(entered, own)) {
    tellManagers(sender, member, member, messages.otherPerson, own, entered);
  }
}

function tellManagers(
  { world, club }: Sender,
  entered: Member,
  reader: Member,
  texts: Record<Language, Message>,
  ...[readerRecord, enteredRecord]: [Described, Described]
): void {
  const clubRecord = world.clubs.get(club);
  if (!clubRecord) return;

  const nameOf = (person: Described) => safeName(fullName(person));
  const message = texts[websiteLanguage(clubRecord)](nameOf(readerRecord), nameOf(enteredRecord));
  const { userAccountId: readerId } = reader;
  const managerIds = entered.roles.flatMap(({ teamId }) =>
    teamManagersOrAdministrators(world, club, teamId, new Set([readerId])),
  );
  notifyAboutMember(world, entered, managerIds, readerId, message);
}
