import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import {
  ageGroupOf,
  dependantIdsOf,
  guardianIdsOf,
  isDeletedMember,
  isLive,
  isWaiting,
} from '@common/members';
import { withTimeout } from '@common/wait';
import type { Contact, WaitingData } from '@common/wire/contacts';
import { findExistingChild, hasUnknownBirthday } from './applicants';
import { FamilyLinksService } from './family-links.service';

const MEMBERS_TIMEOUT_MS = 5000;

export type WaitingDecision = 'accept' | 'decline' | 'return';

/** Accepts or declines people who want to join the club, together with their guardians if they are waiting, too. */
@Injectable({ providedIn: 'root' })
export class WaitingDecisionService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly families = inject(FamilyLinksService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);

  /**
   * Saves a decision about an applicant, and about their guardians if these are waiting, too. Returns all of them. If
   * saving fails, it shows the error and returns false.
   */
  async decide(applicant: Contact, decision: WaitingDecision): Promise<[Contact, ...Contact[]] | false> {
    if (decision === 'accept' && !(await this.confirmIfMaybeMember(applicant))) return false;

    const first = await this.saveDecision(applicant, applicant, decision);
    if (!first) return false;

    const decided: [Contact, ...Contact[]] = [first];
    for (const id of guardianIdsOf(applicant, applicant.addressBookId)) {
      const guardian =
        this.addressBook.getContactSync(id) ?? (await this.addressBook.getMissingContact(id))[0];
      if (!guardian || !isWaiting(guardian)) continue;
      if (
        decision === 'decline' &&
        (wantsToPlay(guardian) || this.hasOtherUndeclinedChild(guardian, applicant))
      )
        continue;
      const saved = await this.saveDecision(guardian, applicant, decision);
      // If this has failed, only the guardian is still waiting. The decision about the applicant is already saved.
      if (!saved) break;
      decided.push(saved);
    }
    return decided;
  }

  /**
   * Merges two entries of a child whom both parents have registered. It connects the second parent with the existing
   * child, and removes the second entry. The parents are accepted as soon as the child is. Returns the parents. If this
   * fails, it shows the error and returns false.
   */
  async mergeDuplicateChild(applicant: Contact, member: Contact): Promise<Contact[] | false> {
    const { addressBookId, guardians, userAccountId } = applicant;
    const ids = guardianIdsOf(applicant, addressBookId);
    for (const guardianUserId of ids) {
      const { relationshipType } = guardians[addressBookId]?.[guardianUserId] ?? {};
      const link = { guardianUserId, dependantUserId: member.userAccountId, guardian: true };
      const words = relationshipType || this.language.text('waitingRoom.same.guardian');
      if (!(await this.families.saveLink({ ...link, relationshipType: words }))) return false;
    }
    if (!(await this.addressBook.markAsDeleted(userAccountId, member.userAccountId))) return false;

    const parents = ids.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
    for (const parent of isWaiting(member) ? [] : parents.filter(isWaiting)) {
      if (!(await this.saveDecision(parent, parent, 'accept'))) return false;
    }
    this.labels.reloadWaitingList();
    return parents;
  }

  /**
   * Asks for confirmation if the child seems to be in the club already, because both parents may have registered them.
   */
  private async confirmIfMaybeMember(applicant: Contact): Promise<boolean> {
    if (ageGroupOf(applicant) !== 'under18') return true;

    // On a new device, the members may not be loaded yet.
    await withTimeout(this.addressBook.waitForAllMembers(), MEMBERS_TIMEOUT_MS);
    const member = findExistingChild(applicant, this.addressBook.getViewAddressBook());
    if (!member) return true;

    const text = (key: string) =>
      this.language.text(`waitingRoom.same.${key}`, { name: applicant.firstName });
    const explanation = text(hasUnknownBirthday(member) ? 'anotherByName' : 'anotherText');
    return this.alerts.confirm(text('another'), explanation, text('anotherYes'));
  }

  /** Whether the guardian has another child who may still be accepted. */
  private hasOtherUndeclinedChild(guardian: Contact, { userAccountId }: Contact): boolean {
    return dependantIdsOf(guardian, guardian.addressBookId).some((id) => {
      const child = id === userAccountId ? undefined : this.addressBook.getContactSync(id, true);
      return !!child && !isDeletedMember(child) && !child.address.waitingData?.declinedById;
    });
  }

  private async saveDecision(
    person: Contact,
    applicant: Contact,
    decision: WaitingDecision,
  ): Promise<Contact | false> {
    const { address, userAccountId } = person;
    const { userAccountId: me } = this.account.getCurrentUser();
    const waitingData: WaitingData = { ...address.waitingData };
    delete waitingData.declinedById;
    delete waitingData.declined;
    if (decision === 'decline') {
      Object.assign(waitingData, { declinedById: me, declined: Date.now() });
    }
    if (decision === 'return') {
      waitingData.message ||= applicant.address.waitingData?.message ?? '';
      waitingData.registered ??= applicant.address.waitingData?.registered;
    }
    const saved = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: {
        address: { waitingData, ...(decision === 'accept' && { acceptedById: me, inactive: -1 }) },
      },
      ...(decision === 'accept' && { sendConfirmationEmail: person === applicant }),
    });
    this.labels.reloadWaitingList();
    return saved && (saved.find((one) => one.userAccountId === userAccountId) ?? person);
  }
}

/** Whether a guardian wants to play, too. They then need a decision of their own. */
const wantsToPlay = ({ addressLabels }: Contact) =>
  addressLabels.some((place) => isLive(place) && place.clubRole.isPlayer);
