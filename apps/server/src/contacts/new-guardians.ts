import { fullName } from '@common/members';
import { haveCommonLastName } from '@common/same-person';
import { websiteLanguage } from '@common/site-pages';
import { MINUTE_MS } from '@common/time';
import {
  type Language,
  type LetterTemplate,
  type RecipientDetails,
  recipientsOf,
  safeName,
  type Sender,
  sendLetter,
} from '../letters';
import { notificationsOf } from '../newsfeed/notifications';
import { notifyTeamManagers, teamManagersOrAdministrators } from '../registration/team-requests';
import type { Member } from '../world';
import { administratorIdsOf } from './administrators';

const newGuardianLetter: LetterTemplate<{ guardian: string; child: string } & RecipientDetails> = {
  en: ({ guardian, child, club, isForReader }) => ({
    subject: isForReader ? `${guardian} is now your guardian` : `${child} has a new guardian`,
    text: isForReader
      ? `In ${club}, ${guardian} can now see and change everything about you, and read your chats. If this isn’t right, please tell the club.`
      : `In ${club}, ${guardian} can now see and change everything about ${child}, and read ${child}’s chats. If this isn’t right, please tell the club.`,
  }),
  es: ({ guardian, child, club, isForReader }) => ({
    subject: isForReader ? `${guardian} ya responde por ti` : `${guardian} ya responde por ${child}`,
    text: isForReader
      ? `En ${club}, ${guardian} ya puede ver y cambiar todos tus datos y leer tus chats. Si no es correcto, avisa al club.`
      : `En ${club}, ${guardian} ya puede ver y cambiar todos los datos de ${child} y leer sus chats. Si no es correcto, avisa al club.`,
  }),
};

/**
 * Tells a child and its other guardians that somebody counts as its guardian from now on. They may know of a reason why
 * this person mustn’t be its guardian.
 */
export function reportNewGuardian(sender: Sender, child: Member, guardianId: number): void {
  const { world, club, userId: senderId } = sender;
  const guardian = world.membership(club, guardianId);
  const person = world.personIn(club, guardianId);
  const isGuardian = child.guardianIds.includes(guardianId);
  if (!guardian || !person || !isGuardian || haveJoinedTogether(guardian, child)) return;

  const names = {
    guardian: safeName(fullName(person)),
    child: safeName(world.personIn(club, child.userAccountId)?.firstName ?? ''),
  };
  const readers = recipientsOf(sender, [child.userAccountId]).filter(
    ({ id }) => id !== guardianId && id !== senderId,
  );
  for (const reader of readers) {
    reader.send(newGuardianLetter, names);
  }
}

const firstGuardianTexts: Record<Language, (guardian: string, child: string) => string> = {
  en: (guardian, child) =>
    `${guardian} now looks after ${child} in the app. If you don’t know them, the club may have typed a wrong address. An administrator can remove them in ${child}’s profile.`,
  es: (guardian, child) =>
    `${guardian} ya responde por ${child} en la app. Si no conoces a esta persona, quizá el club apuntó un correo equivocado. Un administrador puede quitarla en el perfil de ${child}.`,
};

/**
 * Tells the managers of a child’s teams who has become its first guardian through an address that the club has typed. If
 * the address is wrong, this is a stranger, and nobody in the family hears of it. If a team has no manager, the
 * administrators are told.
 */
export function reportFirstGuardian({ world, club }: Sender, child: Member, guardianId: number): void {
  const guardian = world.membership(club, guardianId);
  const guardianRecord = world.personIn(club, guardianId);
  const childRecord = world.personIn(club, child.userAccountId);
  const clubRecord = world.clubs.get(club);
  if (!guardian || !guardianRecord || !childRecord || !clubRecord) return;

  const teamIds = child.roles.map(({ teamId }) => teamId);
  // Most parents share a name with their child. So that the others stand out, these are only listed as new people.
  if (haveCommonLastName(guardianRecord, childRecord)) {
    notifyTeamManagers(world, guardian, teamIds, 'joined');
    return;
  }

  const createMessage = firstGuardianTexts[websiteLanguage(clubRecord)];
  const message = createMessage(safeName(fullName(guardianRecord)), safeName(fullName(childRecord)));
  const directMessage = { message, targetUrl: `/app/contacts/open/${child.userAccountId}` };
  const content = { contentType: 'DirectMessage', directMessage };
  const readerIds = new Set(
    teamIds.flatMap((teamId) => teamManagersOrAdministrators(world, guardian, teamId)),
  );
  for (const readerId of readerIds) {
    notificationsOf(world).add(readerId, club, 'created', [guardianId], Date.now(), content);
  }
}

interface UnconfirmedGuardianValues {
  guardian: string;
  child: string;
  link: string;
}

const confirmGuardianLetter: LetterTemplate<UnconfirmedGuardianValues & RecipientDetails> = {
  en: ({ guardian, child, club, link }) => ({
    subject: `Is ${guardian} a guardian of ${child}?`,
    text: `A registration form for ${club} says so. Guardians see and change everything about a child, and read the child’s chats. So please make sure that it’s right, for example by calling the family. Until you confirm it, ${guardian} can’t do any of this.

You can confirm it in the child’s profile: ${link}`,
  }),
  es: ({ guardian, child, club, link }) => ({
    subject: `¿${guardian} es responsable de ${child}?`,
    text: `Así consta en un formulario de inscripción de ${club}. Quien responde por un menor ve y cambia todos sus datos y lee sus chats. Comprueba antes que es correcto, por ejemplo llamando a la familia. Hasta que lo confirmes, ${guardian} no puede hacer nada de esto.

Puedes confirmarlo en su perfil: ${link}`,
  }),
};

/**
 * Asks the administrators whether somebody is really the guardian of a child who is already in the club. The child may
 * have been talked into naming them.
 */
export function askToConfirmGuardian(sender: Sender, child: Member, guardianId: number): void {
  const { world, club } = sender;
  const nameOf = (userId: number) => {
    const person = world.personIn(club, userId);
    return person ? safeName(fullName(person)) : '';
  };
  const administratorIds = administratorIdsOf(sender).filter((id) => id !== guardianId);
  sendLetter(sender, administratorIds, confirmGuardianLetter, {
    guardian: nameOf(guardianId),
    child: nameOf(child.userAccountId),
    link: `${world.origin}/app/contacts/open/${child.userAccountId}`,
  });
}

/** Whether a family has registered a guardian and a child with the same form. Then the family knows about it. */
const haveJoinedTogether = (guardian: Member, child: Member): boolean =>
  Math.abs(guardian.joined - child.joined) < MINUTE_MS;
