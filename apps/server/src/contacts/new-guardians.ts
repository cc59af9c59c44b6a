import { fullName } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { Session } from '../handlers';
import {
  type LetterTemplate,
  profileLink,
  type RecipientDetails,
  recipientsOf,
  safeName,
  type Sender,
  sendLetter,
} from '../letters';
import { mayNeedGuardian } from '../sign-up/accounts';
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

/** For adults who can sign in. Their guardians can’t read their chats. */
const adultsGuardianLetter: LetterTemplate<{ guardian: string } & RecipientDetails> = {
  en: ({ guardian, club }) => ({
    subject: `${guardian} can now act for you`,
    text: `In ${club}, ${guardian} can now see your profile with your medical information, and reply and pay for you. If you’d rather they couldn’t, please ask an administrator to remove them.`,
  }),
  es: ({ guardian, club }) => ({
    subject: `${guardian} ya puede actuar por ti`,
    text: `En ${club}, ${guardian} ya puede ver tu perfil con tus datos médicos, y responder y pagar por ti. Si no lo quieres, pide a un administrador que lo cambie.`,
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
  const record = world.familyRecordOf(club, child.userAccountId);
  const letter = record && !mayNeedGuardian(record) ? adultsGuardianLetter : newGuardianLetter;
  const readers = recipientsOf(sender, [child.userAccountId]).filter(
    ({ id }) => id !== guardianId && id !== senderId,
  );
  for (const reader of readers) {
    reader.send(letter, names);
  }
}

const newGuardianLetterForOfficers: typeof newGuardianLetter = {
  en: (values) => newGuardianLetter.en({ ...values, isForReader: false }),
  es: (values) => newGuardianLetter.es({ ...values, isForReader: false }),
};

/**
 * Tells the other administrators that one of them has become a child’s guardian by their own decision. Otherwise, if the
 * child has nobody else in the club, only the child would know that this adult may now write to it alone.
 */
export function reportOwnGuardianship(sender: Sender, child: Member, guardianId: number): void {
  const { world, club } = sender;
  const record = world.familyRecordOf(club, child.userAccountId);
  if (!record || !mayNeedGuardian(record)) return;

  // The other guardians get a letter of their own.
  const informedIds = [guardianId, ...child.guardianIds];
  const readerIds = administratorIdsOf(sender).filter((id) => !informedIds.includes(id));
  sendLetter({ world, club, userId: 0 }, readerIds, newGuardianLetterForOfficers, {
    guardian: safeName(fullName(world.personIn(club, guardianId) ?? {})),
    child: safeName(fullName(world.personIn(club, child.userAccountId) ?? {})),
  });
}

const lostGuardianLetter: LetterTemplate<{ child: string } & RecipientDetails> = {
  en: ({ child, club }) => ({
    subject: `You can no longer act for ${child} in ${club}`,
    text: `${club} has removed you as a guardian of ${child}. So you no longer see ${child}’s events, chats and payments there. If this isn’t right, please tell the club.`,
  }),
  es: ({ child, club }) => ({
    subject: `Ya no respondes por ${child} en ${club}`,
    text: `${club} ya no te tiene como responsable de ${child}, así que allí ya no ves sus eventos, sus chats ni sus pagos. Si no es correcto, avisa al club.`,
  }),
};

/**
 * Tells somebody that an administrator has removed them as a child’s guardian. It may be a mistake, or the other parent
 * may have asked for it, and the child would only disappear from their app.
 */
export function reportLostGuardian({ world, club, userId }: Sender, child: Member, guardianId: number): void {
  const record = world.familyRecordOf(club, child.userAccountId);
  if (guardianId === userId || !record || !mayNeedGuardian(record)) return;

  const { firstName = '' } = world.personIn(club, child.userAccountId) ?? {};
  // The letter comes from the club, so it also reaches a parent who has blocked the administrator.
  sendLetter({ world, club, userId: 0 }, [guardianId], lostGuardianLetter, { child: safeName(firstName) });
}

const childsNewClubLetter: LetterTemplate<{ child: string; newClub: string } & RecipientDetails> = {
  en: ({ child, newClub }) => ({
    subject: `${child} has joined ${newClub}`,
    text: `${child} has accepted an invitation to ${newClub}, which doesn’t list you as a guardian. If you don’t know about it, please talk to ${child}. To see ${child}’s events there, ask ${newClub} to add you.`,
  }),
  es: ({ child, newClub }) => ({
    subject: `${child} ya es parte de ${newClub}`,
    text: `${child} ha aceptado una invitación de ${newClub}, donde no constas como responsable. Si no sabías nada, habla con ${child}. Para ver allí sus eventos, pide a ${newClub} que te añada.`,
  }),
};

/**
 * Tells the parents of the signed-in child that it has joined another club, if nobody looks after the child there.
 * Anybody could invite a child with its own email address.
 */
export function reportNewClubToParents({ world, clubRecord, user, userId, member }: Session): void {
  const hasGuardianHere = member.guardianIds.length > 0;
  if (!mayNeedGuardian(user) || hasGuardianHere) return;

  const values = { child: safeName(user.firstName), newClub: safeName(clubRecord.title) };
  const informedIds = new Set<number>();
  for (const otherMembership of world.openedMembershipsOf(userId)) {
    const parentIds = world.parentIdsOf(userId, [otherMembership]).filter((id) => !informedIds.has(id));
    // The parents may not be in the new club. So the letter comes from a club that they know.
    sendLetter({ world, club: otherMembership.club, userId: 0 }, parentIds, childsNewClubLetter, values);
    for (const parentId of parentIds) {
      informedIds.add(parentId);
    }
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
    link: profileLink(sender, child.userAccountId),
  });
}

/** Whether a family has registered a guardian and a child with the same form. Then the family knows about it. */
const haveJoinedTogether = (guardian: Member, child: Member): boolean =>
  Math.abs(guardian.joined - child.joined) < MINUTE_MS;
