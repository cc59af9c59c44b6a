import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { NgTemplateOutlet } from '@angular/common';
import {
  booleanAttribute,
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  Injector,
  input,
  output,
  signal,
} from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { actionOf, AREA_SLOTS } from '@app/area-slots';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { SkipListComponent } from '@app/shared/components/skip-list.component';
import { createListBackHandler } from '@app/shared/data/go-back';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import { rowHeight } from '@app/shared/data/row-height';
import { searchWordsOf } from '@app/shared/data/search-text';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { renderedSignal } from '@app/shared/rendered-signal';
import { fullName, isLive } from '@common/members';
import { withTimeout } from '@common/wait';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { RefresherCustomEvent } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map, of, startWith, switchMap } from 'rxjs';
import { ShirtNumberComponent } from '../components/shirt-number.component';
import { contactsFilter, memberPicker } from '../contacts.screens';
import { AddContactService } from '../data/add-contact.service';
import { AddressBookService } from '../data/address-book.service';
import { ContactLabelService } from '../data/contact-label.service';
import { ContactUtilsService } from '../data/contact-utils.service';
import { ContactsListService } from '../data/contacts-list.service';
import { GroupMembersService } from '../data/group-members.service';
import { createMemberSearch, filterMembers, sortForSupport, type SupportSort } from '../data/member-list';
import { isContactForQuestions } from '../data/member-picker';
import { createRoleSearch } from '../data/role-search';

/** How long the refresh indicator waits for a sync. */
const SYNC_TIMEOUT_MS = 10_000;
/** If the list is pulled down this much further than necessary, all members are loaded again. */
const FULL_SYNC_PULL = 1.8;
const UPDATE_MESSAGE_MS = 2000;

/** Lists the members of the club, of a team or group, or the club's administrators. */
@Component({
  selector: 'app-contacts',
  imports: [
    ionic,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    ContactRowComponent,
    LoadingStateComponent,
    NgTemplateOutlet,
    ShirtNumberComponent,
    SkipListComponent,
    TranslatePipe,
  ],
  templateUrl: './contacts.page.html',
  styleUrl: './contacts.page.css',
})
export class ContactsPage {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labelService = inject(ContactLabelService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly groups = inject(GroupMembersService);
  private readonly rights = inject(RightsService).rights;
  private readonly roles = inject(RoleNamesService);
  private readonly modals = inject(ModalService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  private readonly language = inject(LanguageService);
  private readonly addContact = inject(AddContactService);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  private readonly resolution = inject(ResolutionService);
  private readonly injector = inject(Injector);
  private readonly waitingRoom = actionOf(inject(AREA_SLOTS), 'waitingRoom');

  /** True if the list is a part of another page. */
  readonly inline = input(false, { transform: booleanAttribute });
  /** The id of a team or group, or "contactAdmins" for the administrators. Without it, the list has the whole club. */
  readonly groupId = input<string | number>();
  /** Emits the number of members after some were added. */
  readonly memberCount = output<number>();

  /**
   * This value doesn't change while the page is open, because members have other routes on a wide screen than on a
   * phone.
   */
  private readonly isWide = innerWidth > this.resolution.MOBILE_WIDTH;
  protected readonly hasTwoColumns = computed(() => !this.inline() && this.isWide);
  private readonly url = toSignal(
    this.router.events.pipe(
      filter((event) => event instanceof NavigationEnd),
      map(({ urlAfterRedirects }) => urlAfterRedirects),
      startWith(this.router.url),
    ),
    { initialValue: '' },
  );
  /** The id of the member who is open beside the list, or 0. */
  protected readonly openMemberId = computed(() => {
    const [, id] = /\/open-md\/(\d+)/.exec(this.url()) ?? [];
    return Number(id ?? 0);
  });
  /** The page needs a back button on a phone, and when another page has opened it. */
  protected readonly hasBackButton = this.router.url.includes('/s/contacts') || !this.isWide;
  protected readonly back = createListBackHandler(() =>
    this.isWide || this.groupId() ? '/app/contacts' : '/app/dashboard',
  );

  protected readonly isSupportUser = this.account.isSupportUser();
  /** For support staff, each row has another line of text. */
  protected readonly rowHeight = rowHeight(24, this.isSupportUser ? 64 : 44);
  private readonly currentUser = toSignal(this.account.currentUser, { initialValue: noUser });
  private readonly currentClub = toSignal(this.account.clubService.currentClub, { initialValue: noClub });
  private readonly labels = toSignal(this.labelService.currentContactLabels);
  private readonly listedMembers = toSignal(inject(ContactsListService).members);
  private readonly areAllMembersLoaded = toSignal(this.addressBook.full2022AddressBookReady);

  protected readonly adminsOnly = computed(() => this.groupId() === 'contactAdmins');
  protected readonly group = computed(() => {
    const id = Number(this.groupId());
    return this.labels()?.find((label) => label.contactLabelId === id);
  });
  /** Whether the person manages the group whose members are listed. */
  protected readonly isManager = computed(() => {
    const user = this.currentUser();
    const group = this.group();
    if (!group || !isLive(group)) return false;
    return this.labelService.isContactLabelManager(user.addressLabels, [group.contactLabelId], user);
  });

  /** Whether the person can add people to the club. Only the list of the whole club offers this. */
  protected readonly canInvite = computed(() => !this.groupId() && this.rights().canManageMembers);

  private readonly filter = computed(() => this.contactUtils.setFirstContactsFilter(this.currentUser()));
  /** The members of this list in their order, or undefined while they load. */
  protected readonly contacts = computed(() => {
    const members = this.listedMembers();
    if (!members || !this.labels()) return undefined;
    if (this.adminsOnly()) return this.listAdministrators(members);

    const group = this.group();
    if (group) return this.listGroupMembers(members, group);

    const isGroupUnknown = !!this.groupId();
    // The group belongs to a past season, or doesn't exist.
    if (isGroupUnknown) return [];
    return filterMembers(members, this.filter());
  });
  /** How many members the filter hides. The person may have set it weeks ago, so the page has to tell them. */
  protected readonly hiddenCount = computed(() => {
    if (this.groupId() || this.stillLoading()) return 0;
    return this.listedMembers()!.length - this.contacts()!.length;
  });
  /** The function that adds the team names to a member's record. */
  protected readonly addTeams = computed(() =>
    this.contactUtils.createTeamsAdder(this.labels() ?? [], this.currentClub().addressBookId, {
      showClubPost: this.adminsOnly(),
    }),
  );
  private readonly memberSearch = computed(() => {
    const { addressBookId } = this.currentClub();
    return createMemberSearch(this.contactUtils.createTeamsFormatter(this.labels() ?? [], addressBookId));
  });
  private readonly findByRole = computed(() =>
    createRoleSearch(this.labels() ?? [], this.roles.searchWordsFor),
  );
  /** All members by their id, to name the family of somebody in a team, such as "Mother of Ann Lee". */
  protected readonly membersById = computed(() => {
    const members = this.group() ? (this.listedMembers() ?? []) : [];
    return new Map(members.map((member) => [member.userAccountId, member]));
  });
  /** The refreshing by pulling isn't visible at first, so it is added when the list has been drawn. */
  protected readonly isDrawn = renderedSignal();
  protected readonly stillLoading = computed(() => !this.contacts() || !this.areAllMembersLoaded());
  protected readonly isOnlyMember = computed(
    () => this.canInvite() && !this.stillLoading() && this.listedMembers()!.length < 2,
  );
  /** The people who are waiting to be accepted, if the club has no other members yet. */
  protected readonly waitingMembers = toSignal(
    toObservable(this.isOnlyMember).pipe(
      switchMap((isOnlyMember) => (isOnlyMember ? this.labelService.waitingMembers : of([]))),
    ),
  );

  protected readonly currentSearch = signal('');
  protected readonly lastSort = signal<SupportSort>('lastActive');
  protected readonly viewContacts = computed(() => {
    const contacts = this.contacts() ?? [];
    const sortedContacts = this.isSupportUser ? sortForSupport(contacts, this.lastSort()) : contacts;
    const matchingContacts = this.memberSearch().find(sortedContacts, this.currentSearch());
    if (matchingContacts.length) return matchingContacts;

    // Many parents don't know the name of their child's coach.
    return this.findByRole()(sortedContacts, searchWordsOf(this.currentSearch()));
  });
  protected readonly doingBigPull = signal(false);
  protected readonly updateMessage = signal('');

  constructor() {
    const userActions = inject(UserActionService);
    effect(() => {
      if (this.viewContacts().length >= 5) {
        userActions.recordOnce('hasMembers');
      }
    });
    this.addressBook.isMemberListOpen.next(true);
    this.loadChanges();
    inject(DestroyRef).onDestroy(() => this.addressBook.isMemberListOpen.next(false));
  }

  ionViewWillEnter(): void {
    this.loadChanges();
  }

  /** Shows who has signed up since the last visit, because the server doesn't push this. */
  private loadChanges(): void {
    if (this.areAllMembersLoaded()) {
      void this.addressBook.wsSyncAddressBook(true);
    }
  }

  /** Lists the club's administrators and its treasurer, without the signed-in person. */
  private listAdministrators(members: Contact[]): Contact[] {
    const { userAccountId } = this.currentUser();
    const otherOfficers = members.filter(
      (member) => isContactForQuestions(member) && member.userAccountId !== userAccountId,
    );
    return this.contactUtils.sortContacts(otherOfficers);
  }

  private listGroupMembers(members: Contact[], group: ContactLabel): Contact[] {
    const { contactLabelId, displayTeam } = group;
    const groupMembers = members.filter((member) =>
      member.addressLabels.some(
        (addressLabel) => isLive(addressLabel) && addressLabel.contactLabelId === contactLabelId,
      ),
    );
    if (displayTeam) return this.contactUtils.sortPlayers(groupMembers, contactLabelId);
    return this.contactUtils.sortContacts(groupMembers);
  }

  protected readonly trackByAccount = (_: number, { userAccountId }: Contact) => userAccountId;

  protected prepareSearch(): void {
    void this.memberSearch().prepare(this.contacts() ?? []);
  }

  protected searchMembers(text: string): void {
    this.currentSearch.set(text);
    const id = text.trim();
    const isAccountId = /^\d{7,}$/.test(id);
    // Support staff can search for anybody by their id, in any club.
    if (this.isSupportUser && isAccountId && !this.viewContacts().length) {
      void this.addressBook.loadSupportContactNow(Number(id));
    }
  }

  protected async openContact({ userAccountId }: Contact): Promise<void> {
    if (this.inline()) {
      // The area `member` imports from this one, so it can only be loaded when it is needed.
      const { contactDetail } = await import('@app/member/member.screens');
      await this.modals.open(contactDetail, { contactId: userAccountId });
      return;
    }

    const listUrl = this.url()
      .replace(/[?#].*$/, '')
      .replace(/\/open(-md)?\/.*$/, '');
    if (this.isWide) {
      const isMemberOpen = !!this.openMemberId();
      await this.navigation.navigateRoot(`${listUrl}/open-md/${userAccountId}`, {
        animated: false,
        // The browser's back button leads to the list, however many members were opened.
        replaceUrl: isMemberOpen,
      });
    } else {
      await this.navigation.navigateForward(`${listUrl}/open/${userAccountId}`);
    }
  }

  protected async checkPullLength({ target }: Event): Promise<void> {
    const progress = await (target as HTMLIonRefresherElement).getProgress();
    this.doingBigPull.set(progress > FULL_SYNC_PULL);
  }

  protected async refresh({ target }: RefresherCustomEvent): Promise<void> {
    // A long pull loads all members again, so only those that have really changed are counted.
    const previousMembers = this.addressBook.getViewAddressBook();
    const previousEditTimes = new Map(
      previousMembers.map((member) => [member.userAccountId, member.lastEditedTimestamp]),
    );
    const onlyChanges = !this.doingBigPull();
    const syncedMembers = await withTimeout(this.addressBook.wsSyncAddressBook(onlyChanges), SYNC_TIMEOUT_MS);
    await target.complete();
    this.doingBigPull.set(false);
    if (!syncedMembers) return;

    const { userAccountId } = this.currentUser();
    const changedMembers = syncedMembers.filter(
      (member) =>
        member.userAccountId !== userAccountId &&
        previousEditTimes.get(member.userAccountId) !== member.lastEditedTimestamp,
    );
    const count = changedMembers.length;
    const text = count ? 'contactsPage.xNewContacts' : 'contactsPage.noNew';
    this.updateMessage.set(this.language.text(text, { count }));
    setTimeout(() => this.updateMessage.set(''), UPDATE_MESSAGE_MS);
  }

  protected async sortOptions(): Promise<void> {
    const filter = await this.modals.open(contactsFilter, { filter: this.filter() }, bottomSheet);
    if (filter) {
      await this.addressBook.saveContactsFilter(filter);
    }
  }

  protected async showEverybody(): Promise<void> {
    await this.addressBook.saveContactsFilter({
      ...this.filter(),
      filterAge: 'All',
      showInvited: true,
      showGuardians: true,
    });
  }

  private async openRoles({ userAccountId }: Contact): Promise<void> {
    const { allocateUser } = await import('@app/member/member.screens');
    await this.modals.open(allocateUser, { userAccountId });
  }

  protected async moreOptions(contact: Contact): Promise<void> {
    const heading = this.language.text('events.detail.userOptions', { user: fullName(contact) });
    const option = await this.sheets.ask(heading, {
      view: 'contacts.viewContact',
      roles: 'contacts.editRoles',
      remove: { text: 'contacts.remove', role: 'destructive' },
    });
    if (option === 'view') {
      await this.openContact(contact);
    }
    if (option === 'roles') {
      await this.openRoles(contact);
    }
    if (option === 'remove') {
      await this.remove(contact);
    }
  }

  /** Removes a member from the team or group whose members are listed. */
  protected async remove(contact: Contact): Promise<void> {
    const group = this.group();
    if (group) {
      await this.groups.removeMember(contact, group.contactLabelId);
    }
  }

  protected async addTeamMember(): Promise<void> {
    const group = this.group();
    if (!group) return;

    const { clientSettings } = this.currentClub();
    const onlyAdminsAddMembers = !!clientSettings?.['squadsAdminOnly'];
    if (onlyAdminsAddMembers && !this.rights().clubAdmin) {
      void this.toasts.presentToast('contacts.newOnly', 'contacts.squadsDisabled');
      await this.addNewMember(group);
      return;
    }

    const result = await this.modals.open(memberPicker, {
      action: 'addToTeam',
      allowMultiple: true,
      parentSectionContactLabelIds: [group.parentSectionContactLabelId],
      excludedContacts: (this.contacts() ?? []).map(({ userAccountId }) => userAccountId),
    });
    if (result === 'selectedNew') {
      await this.addNewMember(group);
    } else if (typeof result === 'object') {
      await this.groups.addMembers(result.contacts, group.contactLabelId);
      this.emitMemberCount();
    }
  }

  private emitMemberCount(): void {
    this.memberCount.emit(this.contacts()?.length ?? 0);
  }

  protected async acceptWaitingMembers(): Promise<void> {
    await this.waitingRoom?.(this.injector);
    this.labelService.reloadWaitingList();
  }

  /** Adds somebody who isn't in the club yet. */
  protected async addNewMember(group?: ContactLabel): Promise<void> {
    await this.addContact.showOptions(group, () => this.emitMemberCount());
  }
}
