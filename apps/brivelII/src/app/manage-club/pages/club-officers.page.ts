/*
 * Lists the members of the current club who have a title or a role badge, and opens the screens
 * that change their roles. The list is derived from the address book in steps: wait until it is
 * complete, keep the current members of this club, then pick and sort those with a role. Adding a
 * role starts from the same current members, or from somebody who is added to the club first. Both
 * ways end in `edit`, which opens the role editor in a side panel.
 */
import { Component, computed, DestroyRef, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddContactService } from '@app/contacts/data/add-contact.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { roleBadgesOf } from '@app/member/data/club-roles';
import { SpecialRolesService } from '@app/member/data/special-roles.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { selectContact } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { isDeletedMember, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { combineLatest, map } from 'rxjs';
import { editClubRoles } from '../manage-club.screens';

/** The people who run the club, with their roles and rights. */
@Component({
  selector: 'app-club-officers',
  imports: [ionic, LoadingStateComponent, StandardHeaderComponent, TranslatePipe, UserImageComponent],
  templateUrl: './club-officers.page.html',
  styleUrl: './club-officers.page.css',
})
export class ClubOfficersPage {
  private readonly contactAdder = inject(AddContactService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly roles = inject(SpecialRolesService);

  private readonly addressBook = inject(AddressBookService);
  /**
   * The club's members. Undefined until all of them are loaded, because the list first contains only the person
   * themselves.
   */
  private readonly members = toSignal(
    combineLatest([this.addressBook.viewAddressBook, this.addressBook.full2022AddressBookReady]).pipe(
      map(([members, isComplete]) => (isComplete ? members : undefined)),
    ),
  );
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /**
   * The address book is narrowed to this club by `addressBookId`. Deleted and waiting members are
   * left out here, so they appear neither among the officers nor in the selection for a new role.
   * While the members are loading, this is an empty list.
   */
  private readonly currentMembers = computed(() => {
    const { addressBookId } = this.club();
    const membersOfClub = (this.members() ?? []).filter((member) => member.addressBookId === addressBookId);
    return membersOfClub.filter((member) => !isDeletedMember(member) && !isWaiting(member));
  });
  /**
   * Undefined means "still loading" and an empty list means "nobody has a role". The check is
   * needed because `currentMembers` is empty in both cases.
   */
  protected readonly clubOfficers = computed(() => {
    if (!this.members()) return undefined;
    const officers = this.currentMembers().filter(
      (member) => member.address.clubAccesses?.title || roleBadgesOf(member).length,
    );
    return this.contactUtils.sortContacts(officers);
  });
  protected readonly roleBadgesOf = roleBadgesOf;

  constructor() {
    // Tied to the life of the component rather than to entering and leaving the view, so the flag
    // stays true while another page covers this one. It must be reset on destruction, or it would
    // remain true in the shared service.
    this.addressBook.isMemberListOpen.next(true);
    inject(DestroyRef).onDestroy(() => this.addressBook.isMemberListOpen.next(false));
  }

  /** Loads the members again, because another administrator may have changed somebody's rights. */
  ionViewWillEnter(): void {
    void this.addressBook.wsSyncAddressBook(true);
  }

  /**
   * Both conditions are needed: the word "Treasurer" with another `roleRef` was not set
   * automatically and is shown as it is. Members without `clubAccesses` get an empty title.
   */
  protected titleOf({ address }: Contact): string {
    const { title = '', roleRef } = address.clubAccesses ?? {};
    // The founder of a club gets this title automatically, so translate it.
    const isAutomaticTitle = title === 'Treasurer' && roleRef === 'treasurer';
    return isAutomaticTitle ? this.language.text('clubTools.roles.refs.treasurer.title') : title;
  }

  protected async edit(contact: Contact): Promise<void> {
    await this.modals.open(editClubRoles, { contact }, sidePanel);
  }

  protected readonly clear = new Task(async (contact: Contact) => {
    await this.roles.removeRole(contact);
  });

  protected async addRole(): Promise<void> {
    // Include people who already have a role, because one person may have several in a small club.
    const members = this.currentMembers();
    const title = this.language.text('clubTools.roles.whom');
    const contact = await this.modals.open(selectContact, { members, title, canAddNewMember: true });
    // The selection ends in one of three ways: 'none' leads to adding a new member, a contact
    // leads to the editor, and an empty result does nothing. 'none' has to be checked first,
    // because as a non-empty string it would also pass the check for a contact.
    if (contact === 'none') return this.addMemberWithRole();
    if (contact) {
      await this.edit(contact);
    }
  }

  /** Lets the person add somebody to the club, and then choose their role. */
  private async addMemberWithRole(): Promise<void> {
    // The callback collects the added members while the options are open. The editor follows only
    // after exactly one: with none there is nobody to edit, and with two or more it isn't clear
    // who should get the role.
    const addedMembers: Contact[] = [];
    await this.contactAdder.showOptions(undefined, (member) => addedMembers.push(member));
    const [firstMember] = addedMembers;
    const isOnlyMember = addedMembers.length === 1;
    if (firstMember && isOnlyMember) {
      await this.edit(firstMember);
    }
  }
}
