import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import {
  ageGroupOf,
  dependantIdsOf,
  fullName,
  guardianIdsOf,
  isDeletedMember,
  isLive,
  isWaiting,
} from '@common/members';
import { withTimeout } from '@common/wait';
import type { Contact, ProfileFieldsUpdate, WaitingData } from '@common/wire/contacts';
import { findExistingChild, hasOtherEntry, hasUnknownBirthday } from './applicants';
import { FamilyLinksService } from './family-links.service';

const MEMBERS_TIMEOUT_MS = 5000;

export type WaitingDecision = 'accept' | 'decline' | 'return';

/** Accepts or declines people who want to join the club, together with their guardians if they are waiting, too. */
@Service()
export class WaitingDecisionService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);
  private readonly families = inject(FamilyLinksService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);

  /** The name of whoever has declined this person, so that other administrators can ask them about it. */
  nameOfDecider({ address }: Contact): string {
    const decider = this.addressBook.getContactSync(address.waitingData?.declinedById ?? 0);
    return decider ? fullName(decider) : '';
  }

  /**
   * Saves a decision about an applicant, and about their guardians if these are waiting, too. Returns all of them. If
   * saving fails, it shows the error and returns false.
   */
  async decide(applicant: Contact, decision: WaitingDecision): Promise<[Contact, ...Contact[]] | false> {
    if (decision === 'accept') {
      const isSure =
        (await this.confirmIfMaybeMember(applicant)) && (await this.confirmRemovedAdults(applicant));
      if (!isSure) return false;
    } else if (decision === 'decline') {
      const isSure = await this.confirmIfRegisteredTwice(applicant);
      if (!isSure) return false;
    }

    const savedApplicant = await this.saveDecision(applicant, applicant, decision);
    if (!savedApplicant) return false;

    const savedPeople: [Contact, ...Contact[]] = [savedApplicant];
    for (const guardianId of guardianIdsOf(applicant, applicant.addressBookId)) {
      const guardian = await this.findGuardian(guardianId);
      if (!guardian || !isWaiting(guardian)) continue;

      if (this.needsOwnDecision(guardian, applicant, decision)) continue;

      const savedGuardian = await this.saveDecision(guardian, applicant, decision);
      // If this has failed, only the guardian is still waiting. The decision about the applicant is already saved.
      if (!savedGuardian) break;
      savedPeople.push(savedGuardian);
    }
    return savedPeople;
  }

  /** Whether a decision about an applicant doesn't apply to this guardian, who is waiting, too. */
  private needsOwnDecision(guardian: Contact, applicant: Contact, decision: WaitingDecision): boolean {
    if (decision === 'decline') {
      return wantsToPlay(guardian) || this.hasOtherUndeclinedChild(guardian, applicant);
    }
    // The club may have declined only the guardian, and not the child.
    return decision === 'accept' && isDeclined(guardian) && !isDeclined(applicant);
  }

  private async findGuardian(id: number): Promise<Contact | undefined> {
    const knownGuardian = this.addressBook.getContactSync(id);
    if (knownGuardian) return knownGuardian;

    const [loadedGuardian] = await this.addressBook.getMissingContact(id);
    return loadedGuardian;
  }

  /**
   * Merges two entries of a child whom both parents have registered. It connects the second parent with the existing
   * child, and removes the second entry. The parents are accepted as soon as the child is. Returns the parents. If this
   * fails, it shows the error and returns false.
   */
  async mergeDuplicateChild(applicant: Contact, member: Contact): Promise<Contact[] | false> {
    const isSure = await this.confirmRemovedAdults(applicant);
    if (!isSure) return false;

    const guardianIds = guardianIdsOf(applicant, applicant.addressBookId);
    for (const guardianId of guardianIds) {
      const isLinked = await this.linkGuardian(guardianId, applicant, member);
      if (!isLinked) return false;
    }
    const isRemoved = await this.addressBook.markAsDeleted(applicant.userAccountId, member.userAccountId);
    if (!isRemoved) return false;

    const parents = guardianIds.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
    const isChildAccepted = !isWaiting(member);
    if (isChildAccepted) {
      for (const parent of parents.filter(isWaiting)) {
        const isAccepted = await this.saveDecision(parent, parent, 'accept');
        if (!isAccepted) return false;
      }
    }
    this.labels.reloadWaitingList();
    return parents;
  }

  /** Makes a guardian of the applicant also a guardian of the existing member. */
  private linkGuardian(guardianUserId: number, applicant: Contact, member: Contact): Promise<boolean> {
    const relation = applicant.guardians[applicant.addressBookId]?.[guardianUserId];
    return this.families.saveLink({
      guardianUserId,
      dependantUserId: member.userAccountId,
      guardian: true,
      relationshipType: relation?.relationshipType || this.language.text('waitingRoom.same.guardian'),
    });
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

    const text = (key: string) => this.textAboutDuplicate(key, applicant);
    const explanation = text(hasUnknownBirthday(member) ? 'anotherByName' : 'anotherText');
    return this.alerts.confirm(text('another'), explanation, text('anotherYes'));
  }

  /**
   * Asks for confirmation before one of two entries of a child is declined. A parent would be told that the child can’t
   * join, and the coach wouldn’t see this parent’s answers, such as an allergy.
   */
  private async confirmIfRegisteredTwice(applicant: Contact): Promise<boolean> {
    if (ageGroupOf(applicant) !== 'under18') return true;

    await withTimeout(this.addressBook.waitForAllMembers(), MEMBERS_TIMEOUT_MS);
    if (!hasOtherEntry(applicant, this.addressBook.getViewAddressBook())) return true;

    const text = (key: string) => this.textAboutDuplicate(key, applicant);
    return this.alerts.confirm(text('decline'), text('declineText'), text('declineYes'));
  }

  private textAboutDuplicate(key: string, { firstName }: Contact): string {
    return this.language.text(`waitingRoom.same.${key}`, { name: firstName });
  }

  /**
   * Asks for confirmation if the club has removed an adult before, who may be the applicant or a guardian. Somebody else
   * may have done so to protect a child, and whoever accepts new members may not know.
   */
  private async confirmRemovedAdults(applicant: Contact): Promise<boolean> {
    const guardianIds = guardianIdsOf(applicant, applicant.addressBookId);
    const guardians = await Promise.all(guardianIds.map((id) => this.findGuardian(id)));
    for (const person of [applicant, ...guardians]) {
      const removedBefore = person && isWaiting(person) ? person.address.removedBefore : undefined;
      if (!person || !removedBefore || ageGroupOf(person) === 'under18') continue;

      const { notes } = person.address;
      const details = { name: fullName(person), date: this.dates.toLocaleString(removedBefore), notes };
      const text = (key: string) => this.language.text(`waitingRoom.removedBefore.${key}`, details);
      const explanation = text(notes ? 'notes' : 'text');
      const isSure = await this.alerts.confirm(text('title'), explanation, text('yes'));
      if (!isSure) return false;
    }
    return true;
  }

  /** Whether the guardian has another child who may still be accepted. */
  private hasOtherUndeclinedChild(guardian: Contact, applicant: Contact): boolean {
    const childIds = dependantIdsOf(guardian, guardian.addressBookId);
    const otherChildIds = childIds.filter((id) => id !== applicant.userAccountId);
    return otherChildIds.some((id) => {
      const child = this.addressBook.getLoadedContact(id);
      return !!child && !isDeletedMember(child) && !child.address.waitingData?.declinedById;
    });
  }

  /** Saves the decision about one person, who is the applicant or one of their guardians. */
  private async saveDecision(
    person: Contact,
    applicant: Contact,
    decision: WaitingDecision,
  ): Promise<Contact | false> {
    const { userAccountId: deciderId } = this.account.getCurrentUser();
    const { address, userAccountId } = person;
    const waitingData = registrationAfterDecision(person, applicant, decision, deciderId);
    const update: ProfileFieldsUpdate = {
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address: { waitingData } },
    };
    if (decision === 'accept') {
      update.updateFields.address = { waitingData, acceptedById: deciderId, inactive: -1 };
      update.sendConfirmationEmail = person === applicant;
    }
    const savedMembers = await this.addressBook.updateProfileFields(update);
    this.labels.reloadWaitingList();
    if (!savedMembers) return false;
    return savedMembers.find((member) => member.userAccountId === userAccountId) ?? person;
  }
}

/**
 * The data about the registration of a person, who is the applicant or one of their guardians. It says who has declined
 * them, if anybody did.
 */
function registrationAfterDecision(
  person: Contact,
  applicant: Contact,
  decision: WaitingDecision,
  deciderId: number,
): WaitingData {
  const registration: WaitingData = { ...person.address.waitingData };
  delete registration.declinedById;
  delete registration.declined;
  if (decision === 'decline') {
    registration.declinedById = deciderId;
    registration.declined = Date.now();
  }
  if (decision === 'return') {
    // A guardian who has no registration of their own gets that of the child.
    const childRegistration = applicant.address.waitingData;
    registration.message ||= childRegistration?.message ?? '';
    registration.registered ??= childRegistration?.registered;
  }
  return registration;
}

const isDeclined = ({ address }: Contact) => !!address.waitingData?.declinedById;

/** Whether a guardian wants to play, too. They then need a decision of their own. */
const wantsToPlay = ({ addressLabels }: Contact) =>
  addressLabels.some((role) => isLive(role) && role.clubRole.isPlayer);
