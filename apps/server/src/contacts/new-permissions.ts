import { fullName, hasRefusedPhotos, hasRefusedToBeNamed } from '@common/members';
import type { ContactAddress } from '@common/wire/contacts';
import { areaState } from '../area-state';
import { runLater } from '../background';
import type { Session } from '../handlers';
import { type LetterTemplate, type RecipientDetails, recipientsOf, safeName } from '../letters';
import { officerAnsweringFor, tellFamilyOfPermissionLater } from '../registration/officers-answers';
import { isChildsOwnChange } from '../registration/protective-answers';
import type { Member } from '../world';
import { directoryOf } from './state';

/** The family is told after this time. Until then, a wrong answer can be corrected, and the public name allowed, too. */
const CORRECTION_MS = 30_000;

interface PermissionValues extends RecipientDetails {
  changedBy: string;
  member: string;
  wasRefused: boolean;
}

const newPermissionLetter: LetterTemplate<PermissionValues> = {
  en: ({ changedBy, member, club, isForReader, wasRefused }) => {
    const person = isForReader ? 'you' : member;
    const profile = isForReader ? 'your profile' : `${member}’s profile`;
    return {
      subject: `${club} may now show ${person} in public`,
      text: `${wasRefused ? 'Until now, this was refused. ' : ''}${changedBy} has just allowed ${club} to show ${person} in public, for example in photos on its website. If this isn’t right, you can refuse it in ${profile}, or tell the club.`,
    };
  },
  es: ({ changedBy, member, club, isForReader, wasRefused }) => {
    const inPublic = isForReader ? 'mostrarte en público' : `mostrar a ${member} en público`;
    const profile = isForReader ? 'tu perfil' : `el perfil de ${member}`;
    return {
      subject: `${club} ya puede ${inPublic}`,
      text: `${wasRefused ? 'Hasta ahora no estaba permitido. ' : ''}${changedBy} acaba de permitir que ${club} pueda ${inPublic}, por ejemplo en fotos de su web. Si no es correcto, puedes negarlo en ${profile} o avisar al club.`,
    };
  },
};

/** Photos and the public name are allowed one after the other, but one letter is enough for both. */
const membersWithWaitingLetter = areaState(() => new Set<Member>());

/**
 * Tells a member’s family if somebody has ended the refusal of photos or of a public name. The other parent may have had
 * a reason for it, such as somebody who mustn’t find the child. The family is also told if a child, a coach or an officer
 * allows this before a parent has answered, because the app then no longer asks the parents.
 */
export function reportNewPermission(
  session: Session,
  member: Member,
  previousAddress: Partial<ContactAddress> | undefined,
): void {
  const { world, club, actingUserId } = session;
  const currentAddress = () => directoryOf(world).addresses.get(member.addressId);
  const endedRefusals = [hasRefusedPhotos, hasRefusedToBeNamed].filter((hasRefused) =>
    hasRefused({ address: previousAddress }),
  );
  const isAnyEnded = () => endedRefusals.some((hasRefused) => !hasRefused({ address: currentAddress() }));
  const isByParent =
    session.forMember(actingUserId).canActFor(member.userAccountId) && !isChildsOwnChange(session, member);
  const isAllowedForParents = () =>
    !isByParent && permissionNames.some((name) => currentAddress()?.[name] && !previousAddress?.[name]);
  const waitingMembers = membersWithWaitingLetter(world);
  if (waitingMembers.has(member) || (!isAnyEnded() && !isAllowedForParents())) return;

  const officerId = officerAnsweringFor(session, member);
  if (officerId && !isAnyEnded()) {
    tellFamilyOfPermissionLater(session, member, officerId);
    return;
  }

  waitingMembers.add(member);
  runLater(CORRECTION_MS, () => {
    waitingMembers.delete(member);
    const wasRefused = isAnyEnded();
    if (!wasRefused && !isAllowedForParents()) return;

    const details = {
      changedBy: safeName(fullName(world.personIn(club, actingUserId) ?? {})),
      member: safeName(world.personIn(club, member.userAccountId)?.firstName ?? ''),
      wasRefused,
    };
    // The letter comes from the club, so it also reaches a parent who has blocked the other one.
    for (const reader of recipientsOf({ world, club, userId: 0 }, [member.userAccountId])) {
      if (reader.id !== actingUserId) {
        reader.send(newPermissionLetter, details);
      }
    }
  });
}

const permissionNames = ['photoPermission', 'publicationConsent'] as const;
