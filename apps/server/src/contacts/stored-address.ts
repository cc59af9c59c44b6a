import { hasRefusedPhotos, hasRefusedToBeNamed } from '@common/members';
import type { ServerOnly } from '@common/visibility';
import type { Contact, ContactAddress } from '@common/wire/contacts';
import type { Session, WithUntrustedIds } from '../handlers';
import type { Member, World } from '../world';
import { reportNewPermission } from './new-permissions';
import { directoryOf } from './state';

/** A request to change what the club stores about a member. */
export interface AddressChange {
  session: Session;
  member: Member;
  /** The member as they were before the change. */
  contact: ServerOnly<Contact>;
  requested: WithUntrustedIds<Partial<ContactAddress>>;
  /** The fields that will be stored. Each check may still add, change or remove some of them. */
  allowedFields: Partial<ContactAddress>;
}

export function storeAddressFields(session: Session, member: Member, fields: Partial<ContactAddress>): void {
  const { world } = session;
  const { addresses } = directoryOf(world);
  const previousAddress = addresses.get(member.addressId);
  const address = { ...previousAddress, ...fields };
  addresses.set(member.addressId, address);
  member.edited = Date.now();
  const hasNewRefusal = [hasRefusedToBeNamed, hasRefusedPhotos].some(
    (hasRefused) => hasRefused({ address }) && !hasRefused({ address: previousAddress }),
  );
  if (hasNewRefusal) {
    reportHiddenMember(world, member.club, member.userAccountId);
  }
  reportNewPermission(session, member, previousAddress);
}

/** Tells other areas that a member’s name or photo has to disappear from public pages. */
export function reportHiddenMember(world: World, club: string, userAccountId: number): void {
  for (const onMemberHidden of world.memberHiddenListeners) {
    onMemberHidden(club, userAccountId);
  }
}
