import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ProgressService } from '@app/shared/data/progress.service';
import {
  ageGroupOf,
  dependantIdsOf,
  fullName,
  isInCurrentSeason,
  isLive,
  isWaiting,
  labelsById,
} from '@common/members';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import { AddressBookService } from './address-book.service';
import { ClubRolesService } from './club-roles.service';
import { ContactLabelService } from './contact-label.service';

/** Adds members to a team or group, and removes them. */
@Injectable({ providedIn: 'root' })
export class GroupMembersService {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly roles = inject(ClubRolesService);
  private readonly toasts = inject(ToastService);
  private readonly alerts = inject(AlertsService);
  private readonly loader = inject(LoaderService);
  private readonly progress = inject(ProgressService);
  private readonly language = inject(LanguageService);

  /**
   * Removes a member from a group. If they are in no other, they move to its section, so that everybody belongs
   * somewhere.
   */
  async remove(contact: Contact, contactLabelId: number): Promise<void> {
    const user = this.account.getCurrentUser();
    if (!this.labels.isContactLabelManager(user.addressLabels, [contactLabelId], user)) {
      void this.toasts.presentToastWithOptions(
        'allocateUsers.notManagerSentence',
        'allocateUsers.permissonDenied',
      );
      return;
    }

    const byId = labelsById(this.labels.getSeasonContactLabelsById(0).filter(isLive));
    const live = contact.addressLabels.filter((place) => isLive(place) && byId.has(place.contactLabelId));
    const here = live.filter((place) => place.contactLabelId === contactLabelId);
    if (!here.length) return;
    if (live.length > here.length || this.staysAsParent(contact, here)) {
      await this.loader.withLoader(() => this.takeOff(contact, here), undefined, { spinner: 'bubbles' });
      return;
    }

    void this.toasts.presentError('onlyTeam', 'allocateUsers.atLeastOne', 'allocateUsers.unableToDelete');
    const section = byId.get(byId.get(contactLabelId)?.parentSectionContactLabelId ?? 0);
    if (section && isInCurrentSeason(section) && (await this.confirmMove(section))) {
      void this.toasts.dismiss('onlyTeam');
      await this.loader.withLoader(() => this.moveTo(section, contact, here), undefined, {
        spinner: 'bubbles',
      });
    }
  }

  /** Whether somebody who leaves a team stays in it as a guardian, because their child plays there. */
  private staysAsParent(contact: Contact, here: AddressLabel[]): boolean {
    if (here.some(({ clubRole }) => clubRole.name === 'Guardian')) return false;
    const children = dependantIdsOf(contact, contact.addressBookId).flatMap(
      (id) => this.addressBook.getContactSync(id) ?? [],
    );
    return children.some(
      (child) =>
        !isWaiting(child) &&
        ageGroupOf(child) !== 'adult' &&
        child.addressLabels.some(
          (place) =>
            isLive(place) && place.clubRole.isPlayer && place.contactLabelId === here[0]?.contactLabelId,
        ),
    );
  }

  /** Adds members to a group, one after another. They get the role with this name, or are players. */
  async add(contacts: Contact[], contactLabelId: number, roleName?: string): Promise<void> {
    const role = roleName
      ? (await this.roles.known()).find(({ name }) => name === roleName)
      : await this.roles.playerRole();
    if (!role) return this.toasts.presentToast('contacts.noSuchRole');

    const missed: string[] = [];
    await this.progress.each('contacts.adding', contacts, async (contact) => {
      const added = await this.roles.addMember(contact.userAccountId, contactLabelId, role.clubRoleId);
      if (!added) {
        missed.push(fullName(contact));
      }
    });
    if (!missed.length || contacts.length < 2) return;

    const names = missed.join(', ');
    void this.toasts.presentToastWithOptions(this.language.text('contacts.notAdded', { names }));
  }

  private confirmMove({ name }: ContactLabel): Promise<boolean> {
    const [always, moves] = ['contacts.alwaysLinked', 'contacts.willMoveTo'].map((key) =>
      this.language.text(key),
    );
    const message = markup`<p>${always ?? ''}</p><p>${moves ?? ''} <strong>${name}</strong></p>`;
    return this.alerts.confirm('contacts.revertToPool', message, 'contacts.remove');
  }

  private async moveTo(section: ContactLabel, contact: Contact, here: AddressLabel[]): Promise<void> {
    const [held] = here;
    const player = await this.roles.playerRole();
    // A team's manager must not become the manager of the whole section.
    const clubRoleId = held?.clubRole.isManager ? player?.clubRoleId : held?.clubRole.clubRoleId;
    const placed = await this.roles.addLabel(contact.userAccountId, section.contactLabelId, clubRoleId ?? -1);
    if (placed) {
      await this.takeOff(contact, here);
    } else {
      void this.toasts.presentToastWithOptions('contacts.didntWork');
    }
  }

  private async takeOff({ userAccountId }: Contact, places: AddressLabel[]): Promise<void> {
    for (const { contactLabelId, addressLabelId } of places) {
      await this.roles.unLabelUser(userAccountId, contactLabelId, addressLabelId);
    }
  }
}
