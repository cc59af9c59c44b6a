import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import {
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  resource,
  signal,
  type Type,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import { rowHeight } from '@app/shared/data/row-height';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { isLive, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { asyncScheduler, combineLatest, throttleTime } from 'rxjs';
import type { PickerResult, PickerReturn } from '../contacts.screens';
import { AddressBookService } from '../data/address-book.service';
import { ContactLabelService } from '../data/contact-label.service';
import { ContactUtilsService } from '../data/contact-utils.service';
import {
  canContactMembers,
  findReachableMembers,
  isActiveMember,
  type PickerAction,
  searchMembers,
} from '../data/member-picker';
import { MembersService } from '../data/members.service';
import { createRoleSearch } from '../data/role-search';

/** How many of the chosen members are shown with their portraits. */
const MAX_PORTRAITS = 30;

/** Lets the signed-in person choose members for a chat, an event or a team. */
@Component({
  selector: 'app-select-from-address-book',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    ContactRowComponent,
    LoadingStateComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './select-from-address-book.page.html',
  styleUrl: './select-from-address-book.page.css',
})
export class SelectFromAddressBookPage extends ModalScreen<PickerResult> {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly members = inject(MembersService);
  private readonly rights = inject(RightsService).rights;
  private readonly roles = inject(RoleNamesService);
  private readonly navigationStack = inject(IonNav, { optional: true });

  readonly action = input.required<PickerAction>();
  readonly allowMultiple = input<boolean>();
  readonly isSupport = input<boolean>();
  readonly isManager = input<boolean>();
  readonly excludedContacts = input<number[]>();
  readonly chosenIds = input<number[]>([]);
  readonly parentSectionContactLabelIds = input<number[]>();
  readonly next = input<() => Promise<Type<unknown>>>();

  private readonly selectedStrip = viewChild<ElementRef<HTMLElement>>('strip');

  /** During a sync, the members change several times in a row, so they are updated at most once a second. */
  private readonly clubData = toSignal(
    combineLatest({
      contacts: this.addressBook.viewAddressBook,
      labels: this.labels.currentContactLabels,
      user: this.account.currentUser,
      club: this.account.clubService.currentClub,
    }).pipe(throttleTime(1000, asyncScheduler, { leading: true, trailing: true })),
    { initialValue: { contacts: undefined, labels: undefined, user: noUser, club: noClub } },
  );

  protected readonly rowHeight = rowHeight(24, 44);
  /** Events and teams offer the members of a section. Chats offer the members to whom the person may write. */
  protected readonly isSectionPicker = computed(() => ['inviteToEvent', 'addToTeam'].includes(this.action()));
  private readonly excludedIds = computed(() => new Set(this.excludedContacts()));
  private readonly isAdministrator = computed(() => this.rights().clubAdmin);
  /** True if the person is in no team yet, so that they can contact nobody. */
  protected readonly isWithoutTeam = computed(() => {
    if (this.isSupport() || this.isSectionPicker() || this.isAdministrator()) return false;
    const { contacts, user } = this.clubData();
    const hasTeam = user.addressLabels?.some(isLive);
    return !!contacts?.length && !hasTeam;
  });

  /** The members of the section, or false if they couldn't be loaded. */
  private readonly sectionResource = resource({
    params: shallowEqualComputed(() => {
      const needsSection = this.isSectionPicker() && !!this.clubData().labels;
      return needsSection ? true : undefined;
    }),
    loader: () => this.loadSection(),
  });
  protected readonly isLoadingSection = this.sectionResource.isLoading;
  private readonly sectionMembers = computed(() => this.sectionResource.value() || undefined);
  private readonly hasSectionFailed = computed(
    () => !this.sectionResource.isLoading() && this.sectionResource.value() === false,
  );

  private readonly areAllMembersLoaded = toSignal(this.addressBook.full2022AddressBookReady);
  /** True while a new device only knows a few of the members. */
  private readonly isLoadingContacts = computed(() => !this.isSectionPicker() && !this.areAllMembersLoaded());
  /** The members to choose from, undefined while they load, or false if that failed. */
  protected readonly loadingState = computed(() => {
    if (this.hasSectionFailed()) return false;
    return this.isLoadingContacts() ? undefined : this.contacts();
  });
  /** The members to choose from, or undefined while they load. */
  protected readonly contacts = computed(() => {
    // Somebody who is waiting for a team can still write to the administrators.
    const canWriteToOfficers = this.action() === 'newChat' || this.chosenIds().length > 0;
    if (this.isWithoutTeam() && !canWriteToOfficers) return [];
    if (this.isSectionPicker()) {
      const inSection = this.sectionMembers()?.inSection;
      return inSection?.filter(({ userAccountId }) => !this.excludedIds().has(userAccountId));
    }

    const { contacts, labels, user, club } = this.clubData();
    if (!contacts?.length || !labels) return undefined;
    if (this.isSupport()) return this.withTeamsSorted(contacts);

    const reachableMembers = findReachableMembers(contacts, {
      action: this.action(),
      user,
      club,
      labels,
      isAdministrator: this.isAdministrator(),
      excludedIds: this.excludedIds(),
      chosenIds: new Set(this.chosenIds()),
      isManagerOf: this.labels.createManagerCheck(user),
    });
    return this.withTeamsSorted(reachableMembers);
  });
  /** True if the person can write to nobody until a manager adds them to a team. */
  protected readonly needsTeam = computed(() => {
    if (this.isWithoutTeam()) return true;
    const { user, labels } = this.clubData();
    return !this.isAdministrator() && !canContactMembers(user, labels ?? []);
  });
  /** True if the club hasn't accepted the person yet. Until then, they can contact nobody. */
  protected readonly inWaitingRoom = computed(() => !this.isSupport() && isWaiting(this.clubData().user));
  /** True if an administrator starts a chat. An empty list then means that the club has no other members. */
  protected readonly isStartingChatAsAdmin = computed(
    () => this.isAdministrator() && ['newChat', 'newGroup'].includes(this.action()),
  );

  protected readonly searchText = signal('');
  private readonly findByRole = computed(() =>
    createRoleSearch(this.clubData().labels ?? [], this.roles.searchWordsFor),
  );
  /** The members whom the search finds, with headings between them. */
  protected readonly entries = computed(() =>
    searchMembers(this.searchText(), this.contacts() ?? [], {
      allMembers: this.sectionMembers()?.allMembers,
      excluded: this.excludedIds(),
      findByRole: this.findByRole(),
    }),
  );

  /** What the person has entered on the next page. */
  private newConversation: unknown;
  protected readonly selectedIds = linkedSignal<ReadonlySet<number>>(() => new Set(this.chosenIds()));
  protected readonly selectedUsers = computed(() => {
    const members = this.sectionMembers()?.allMembers ?? this.contacts() ?? [];
    return members.filter(({ userAccountId }) => this.selectedIds().has(userAccountId));
  });
  protected readonly usersWithPortrait = computed(() => this.selectedUsers().slice(0, MAX_PORTRAITS));
  protected readonly hasNextStep = computed(() => this.action() === 'newGroup' && !this.isSupport());
  protected readonly canAddNewMember = computed(() => {
    const canStartChatWithNewMember = this.action() === 'newChat' && this.isManager();
    return this.action() === 'addToTeam' || canStartChatWithNewMember;
  });

  constructor() {
    super();
    void this.addressBook.waitForAllMembers();
  }

  private async loadSection(): Promise<{ allMembers: Contact[]; inSection: Contact[] } | false> {
    const { labels = [], club, contacts } = untracked(this.clubData);
    const sectionIds = (this.parentSectionContactLabelIds() ?? []).filter((id) => id > 0);
    const result = await this.members.getMembersInSections(sectionIds, labels, contacts);
    if (!result) return false;

    const activeMembers = result.allMembers.filter(
      (contact) => isActiveMember(contact, club) && contact.deleted === -1,
    );
    const allMembers = this.withTeamsSorted(activeMembers);
    const idsInSection = new Set(result.membersInSection.map(({ userAccountId }) => userAccountId));
    const inSection = allMembers.filter(({ userAccountId }) => idsInSection.has(userAccountId));
    return { allMembers, inSection };
  }

  protected reloadSection(): void {
    this.sectionResource.reload();
  }

  protected selectMember(contact: Contact): void {
    const canSelectOne = !this.isSectionPicker() && this.action() !== 'newGroup';
    if (this.allowMultiple()) {
      const isSelected = this.selectedIds().has(contact.userAccountId);
      this.setSelected(contact, !isSelected);
    } else if (canSelectOne) {
      void this.close(contact.userAccountId);
    }
  }

  protected setSelected({ userAccountId }: Contact, isSelected: boolean): void {
    const ids = new Set(this.selectedIds());
    if (isSelected) {
      ids.add(userAccountId);
    } else {
      ids.delete(userAccountId);
    }
    this.selectedIds.set(ids);
    if (isSelected) {
      this.scrollToLastPortrait();
    }
  }

  private scrollToLastPortrait(): void {
    const farRight = 10_000;
    // The new portrait has to be rendered first.
    setTimeout(() => this.selectedStrip()?.nativeElement.scrollTo({ left: farRight, behavior: 'smooth' }));
  }

  protected selectAllSupport(): void {
    const listedIds = this.entries().flatMap((entry) =>
      'contact' in entry ? [entry.contact.userAccountId] : [],
    );
    this.selectedIds.set(new Set(listedIds));
  }

  /** Returns the selected members, or opens the next page with them. */
  protected async done(): Promise<void> {
    const loadNextPage = this.next();
    if (!loadNextPage || !this.navigationStack) {
      await this.close({ contacts: this.selectedUsers() });
      return;
    }
    const nextPage = await loadNextPage();
    await this.navigationStack.push(nextPage, {
      selectedUsers: this.selectedUsers(),
      newConversation: this.newConversation,
      callBack: this.myCallbackFunction,
    });
  }

  /** Called when the person returns from the next page to change their choice. */
  private readonly myCallbackFunction = async (result: PickerReturn): Promise<void> => {
    this.newConversation = result.newConversation;
    this.selectedIds.set(new Set(result.selectedUsers.map(({ userAccountId }) => userAccountId)));
  };

  protected addNewMember(): void {
    void this.close('selectedNew');
  }

  /** Adds the team names to the members' records, and sorts the members by name. */
  private withTeamsSorted(contacts: Contact[]): Contact[] {
    const { labels, club } = untracked(this.clubData);
    const contactsWithTeams = this.contactUtils.calcAllTeams(contacts, labels ?? [], club.addressBookId);
    return this.contactUtils.sortContacts(contactsWithTeams);
  }
}
