/*
 * Changes which groups a member belongs to, by adding and removing roles through
 * `ClubRolesService`. A removal counts the member's live roles inside and outside the group:
 * either the roles there are simply removed, or the member first gets a role in the section above.
 * Children who play in the team affect both this choice and what the person is asked to confirm.
 * Adding works through a list, collects failures and reports them together at the end.
 */
import { inject, Service } from '@angular/core';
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
import type { AddressLabel, ClubRole, Contact, ContactLabel } from '@common/wire/contacts';
import { AddressBookService } from './address-book.service';
import { ClubRolesService } from './club-roles.service';
import { ContactLabelService } from './contact-label.service';

/** Adds members to a team or group, and removes them. */
@Service()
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
   * Removes a member from a group. Everybody must belong somewhere, so a member without another group moves to the
   * section above.
   */
  async removeMember(contact: Contact, contactLabelId: number): Promise<void> {
    const user = this.account.getCurrentUser();
    // The roles of the signed-in person count here, not those of the member who is being removed.
    const isManager = this.labels.isContactLabelManager(user.addressLabels, [contactLabelId], user);
    if (!isManager) {
      void this.toasts.presentToastWithOptions(
        'allocateUsers.notManagerSentence',
        'allocateUsers.permissonDenied',
      );
      return;
    }

    // Roles in deleted labels, or in labels outside this list, don't count as another group
    // further down.
    const currentLabels = labelsById(this.labels.getSeasonContactLabelsById(0).filter(isLive));
    const currentRoles = contact.addressLabels.filter(
      (addressLabel) => isLive(addressLabel) && currentLabels.has(addressLabel.contactLabelId),
    );
    // Somebody can have several roles in one group, for example as a coach and as a player. They
    // are all removed together.
    const rolesInGroup = currentRoles.filter(
      (addressLabel) => addressLabel.contactLabelId === contactLabelId,
    );
    const group = currentLabels.get(contactLabelId);
    if (!group || !rolesInGroup.length) return;

    const childrenInTeam = this.findChildrenInTeam(contact, contactLabelId);
    const familyNote = childrenInTeam.length ? this.describeFamilyLink(contact, childrenInTeam) : '';
    // The roles in the group are part of `currentRoles`, so a higher total means a role elsewhere.
    // With three current roles and two of them here, 3 > 2 leads to a plain removal.
    const hasOtherGroups = currentRoles.length > rolesInGroup.length;
    // When coaches leave a team in which their child plays, the server keeps them there as guardians.
    const isAlreadyGuardian = rolesInGroup.some(({ clubRole }) => clubRole.name === 'Guardian');
    // A coach whose child plays here can leave without another group. Somebody who is already a
    // guardian here and has no other group goes on to the move below.
    const becomesGuardian = childrenInTeam.length > 0 && !isAlreadyGuardian;
    if (hasOtherGroups || becomesGuardian) {
      // Only a family link needs a confirmation here. Without one, the roles are removed at once.
      const isConfirmed = !familyNote || (await this.confirmRemoval(contact, group, familyNote));
      if (isConfirmed) {
        await this.showLoaderDuring(() => this.removeRoles(contact, rolesInGroup));
      }
      return;
    }

    // This message appears before the search for a section. If there is no current section to move
    // to, it is the only response, and the member keeps their roles.
    void this.toasts.presentError('onlyTeam', 'allocateUsers.atLeastOne', 'allocateUsers.unableToDelete');
    const section = currentLabels.get(group.parentSectionContactLabelId);
    if (!section || !isInCurrentSeason(section)) return;

    const isConfirmed = await this.confirmMove(section, familyNote);
    if (isConfirmed) {
      // The key is the one with which the error was shown, so that it disappears once the person
      // has agreed to the move.
      void this.toasts.dismiss('onlyTeam');
      await this.showLoaderDuring(() => this.moveToSection(section, contact, rolesInGroup));
    }
  }

  /**
   * Wraps only the requests, after the person has confirmed, so that the loader doesn't run while
   * a question is open.
   */
  private showLoaderDuring(work: () => Promise<void>): Promise<void> {
    return this.loader.withLoader(work, undefined, { spinner: 'bubbles' });
  }

  /** The children because of whom a guardian gets a team's events and chats, even without a role in the team. */
  findChildrenInTeam(guardian: Contact, teamId: number): Contact[] {
    const playsInTeam = (child: Contact) =>
      child.addressLabels.some(
        (addressLabel) =>
          isLive(addressLabel) && addressLabel.clubRole.isPlayer && addressLabel.contactLabelId === teamId,
      );
    const dependantIds = dependantIdsOf(guardian, guardian.addressBookId);
    // Dependants whom the address book doesn't find become an empty array, which `flatMap` drops.
    const dependants = dependantIds.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
    // Adult children don't count, even if they play in the team, and neither do those who are
    // still waiting.
    return dependants.filter(
      (dependant) => !isWaiting(dependant) && ageGroupOf(dependant) !== 'adult' && playsInTeam(dependant),
    );
  }

  /** Adds members to a group, one after another. Without `roleName`, they become players. */
  async addMembers(contacts: Contact[], contactLabelId: number, roleName?: string): Promise<void> {
    const role = await this.findRole(roleName);
    if (!role) {
      await this.toasts.presentToast('contacts.noSuchRole');
      return;
    }

    const namesNotAdded: string[] = [];
    const reasons = new Set<string>();
    // Takes the place of the toast service in `addMember`, so that reasons are gathered instead of
    // shown one by one. If ten members fail for the same reason, the set keeps it once.
    const reasonCollector = { presentToast: async (reason: string) => void reasons.add(reason) };
    await this.progress.runWithProgress('contacts.adding', contacts, async (contact) => {
      const added = await this.roles.addMember(
        contact.userAccountId,
        contactLabelId,
        role.clubRoleId,
        true,
        reasonCollector,
      );
      // A member who can't be added doesn't stop the others. The name is kept for the message at
      // the end.
      if (!added) {
        namesNotAdded.push(fullName(contact));
      }
    });
    if (!namesNotAdded.length) return;

    const notAdded = this.language.text('contacts.notAdded', { names: namesNotAdded.join(', ') });
    void this.toasts.presentToastWithOptions([...reasons].join(' '), notAdded);
  }

  /**
   * Names must match exactly. An unknown one gives undefined, and `addMembers` then stops before
   * it adds anybody.
   */
  private async findRole(roleName?: string): Promise<ClubRole | undefined> {
    if (!roleName) return this.roles.getPlayerRole();
    const roles = await this.roles.getRoles();
    return roles.find(({ name }) => name === roleName);
  }

  /** Says that a guardian stays connected to the team through these children. */
  private describeFamilyLink({ firstName }: Contact, children: readonly Contact[]): string {
    const names = children.map((child) => child.firstName);
    // `Intl.ListFormat` joins the names by the rules of the language, in English for example "Ann,
    // Bo, and Cy".
    return this.language.text('contacts.staysConnected', {
      name: firstName,
      children: new Intl.ListFormat(this.language.locale()).format(names),
      count: children.length,
    });
  }

  private confirmRemoval(contact: Contact, group: ContactLabel, familyNote: string): Promise<boolean> {
    const names = { name: fullName(contact), group: group.name };
    const question = this.language.text('contacts.removeQuestion', names);
    return this.alerts.confirm(question, familyNote, 'contacts.remove');
  }

  private confirmMove(section: ContactLabel, familyNote: string): Promise<boolean> {
    const explanation = this.language.text('contacts.alwaysLinked');
    const willMoveTo = this.language.text('contacts.willMoveTo');
    const firstParagraph = familyNote ? markup`${familyNote}<br><br>` : '';
    const message = markup`${firstParagraph}<p>${explanation}</p><p>${willMoveTo} <strong>${section.name}</strong></p>`;
    return this.alerts.confirm('contacts.revertToPool', message, 'contacts.remove');
  }

  /**
   * Adds the new role before it removes the old ones. If adding fails, the member stays in the
   * former team instead of being left without a group.
   */
  private async moveToSection(
    section: ContactLabel,
    contact: Contact,
    previousRoles: AddressLabel[],
  ): Promise<void> {
    // If there were several roles, the first one alone decides the role in the section.
    const previousRole = previousRoles[0]?.clubRole;
    const playerRole = await this.roles.getPlayerRole();
    // A team's manager must not become the manager of the whole section.
    const newRole = previousRole?.isManager ? playerRole : previousRole;
    // The role id is -1 if there is no role to pass on, for example when a manager moves and no
    // player role is found.
    const addressLabel = await this.roles.addLabel(
      contact.userAccountId,
      section.contactLabelId,
      newRole?.clubRoleId ?? -1,
      { formerTeamId: previousRoles[0]?.contactLabelId },
    );
    if (addressLabel) {
      await this.removeRoles(contact, previousRoles);
    } else {
      void this.toasts.presentToastWithOptions('contacts.didntWork');
    }
  }

  private async removeRoles(contact: Contact, addressLabels: AddressLabel[]): Promise<void> {
    // The roles are removed one after another, and the first failure ends the loop. Roles removed
    // until then stay removed, and the explanation below is left out.
    for (const { contactLabelId, addressLabelId } of addressLabels) {
      const isRemoved = await this.roles.unLabelUser(contact.userAccountId, contactLabelId, addressLabelId);
      if (!isRemoved) return;
    }
    this.explainRemainingGroups(contact, addressLabels);
  }

  /**
   * Says that a former coach stays in groups that members have created. The app can't know whether the coach still
   * belongs there, and only sees the groups of the signed-in person.
   */
  private explainRemainingGroups(contact: Contact, formerRoles: AddressLabel[]): void {
    const wasCoach = formerRoles.some(({ clubRole }) => clubRole.isManager);
    // Runs after the removal, but depends on the children's roles and not on the removed ones, so
    // it still recognises a parent.
    const isParent = formerRoles.some(
      ({ contactLabelId }) => this.findChildrenInTeam(contact, contactLabelId).length > 0,
    );
    const isOwnRole = contact.userAccountId === this.account.getCurrentUser().userAccountId;
    // The note appears only if a manager's role was removed, no child plays in those teams, and
    // the role belonged to somebody other than the signed-in person.
    if (!wasCoach || isParent || isOwnRole) return;

    const text = this.language.text('contacts.staysInGroups', { name: contact.firstName });
    void this.toasts.presentToastWithOptions(text);
  }
}
