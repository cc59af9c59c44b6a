import { fullName, hasRefusedPhotos, hasRefusedToBeNamed } from '@common/members';
import type { ContactAddress } from '@common/wire/contacts';
import { runLater } from '../background';
import type { Session } from '../handlers';
import { type LetterTemplate, type RecipientDetails, recipientsOf, safeName } from '../letters';
import type { Member } from '../world';
import { directoryOf } from './state';

/** The family is told after this time, so that somebody who has tapped the wrong answer can correct it. */
const CORRECTION_MS = 8000;

const endedRefusalLetter: LetterTemplate<{ changedBy: string; member: string } & RecipientDetails> = {
  en: ({ changedBy, member, club, isForReader }) => {
    const person = isForReader ? 'you' : member;
    const profile = isForReader ? 'your profile' : `${member}’s profile`;
    return {
      subject: `${club} may now show ${person} in public`,
      text: `Until now, this was refused. ${changedBy} has just allowed ${club} to show ${person} in public, for example in photos on its website. If this isn’t right, you can refuse it again in ${profile}, or tell the club.`,
    };
  },
  es: ({ changedBy, member, club, isForReader }) => {
    const inPublic = isForReader ? 'mostrarte en público' : `mostrar a ${member} en público`;
    const profile = isForReader ? 'tu perfil' : `el perfil de ${member}`;
    return {
      subject: `${club} ya puede ${inPublic}`,
      text: `Hasta ahora no estaba permitido. ${changedBy} acaba de permitir que ${club} pueda ${inPublic}, por ejemplo en fotos de su web. Si no es correcto, puedes volver a negarlo en ${profile} o avisar al club.`,
    };
  },
};

/**
 * Tells a member’s family if somebody has ended the refusal of photos or of a public name. The other parent may have had
 * a reason for it, such as somebody who mustn’t find the child.
 */
export function reportEndedRefusal(
  session: Session,
  member: Member,
  previousAddress: Partial<ContactAddress> | undefined,
): void {
  const { world, club, actingUserId } = session;
  const endedRefusals = [hasRefusedPhotos, hasRefusedToBeNamed].filter((hasRefused) =>
    hasRefused({ address: previousAddress }),
  );
  const isAnyEnded = () => {
    const address = directoryOf(world).addresses.get(member.addressId);
    return endedRefusals.some((hasRefused) => !hasRefused({ address }));
  };
  if (!isAnyEnded()) return;

  runLater(CORRECTION_MS, () => {
    if (!isAnyEnded()) return;

    const details = {
      changedBy: safeName(fullName(world.personIn(club, actingUserId) ?? {})),
      member: safeName(world.personIn(club, member.userAccountId)?.firstName ?? ''),
    };
    // The letter comes from the club, so it also reaches a parent who has blocked the other one.
    for (const reader of recipientsOf({ world, club, userId: 0 }, [member.userAccountId])) {
      if (reader.id !== actingUserId) {
        reader.send(endedRefusalLetter, details);
      }
    }
  });
}
