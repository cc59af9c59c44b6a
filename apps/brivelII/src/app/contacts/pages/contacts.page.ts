import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { NgTemplateOutlet } from '@angular/common';
import {
  booleanAttribute,
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  input,
  output,
  signal,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { noClub } from '@app/session/data/club.service';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { IsVoucherAdminService } from '@app/shared/data/is-voucher-admin.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService, sheet } from '@app/shared/modal.service';
import { isLive } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import {
  ActionSheetController,
  IonButton,
  IonButtons,
  IonContent,
  IonHeader,
  IonIcon,
  IonItem,
  IonItemOption,
  IonItemOptions,
  IonItemSliding,
  IonLabel,
  IonRefresher,
  IonRefresherContent,
  IonSearchbar,
  IonSkeletonText,
  IonTitle,
  IonToolbar,
  NavController,
  type RefresherCustomEvent,
} from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { chevronBack, ellipsisHorizontal, optionsOutline, people, personAddOutline } from 'ionicons/icons';
import { ShirtNumberComponent } from '../components/shirt-number.component';
import { allocateUser, contactsFilter, memberPicker } from '../contacts.screens';
import { AddressBookService } from '../data/address-book.service';
import { ContactLabelService } from '../data/contact-label.service';
import { ContactUtilsService } from '../data/contact-utils.service';
import { ContactsListService } from '../data/contacts-list.service';
import { GroupMembersService } from '../data/group-members.service';
import { filterMembers, searchMembers } from '../data/member-list';

/** No sync keeps the refresher longer. */
const PATIENCE = 10_000;
/** Pulled so much further than needed, everything is asked for again. */
const BIG_PULL = 1.8;

/** The members of the club, of a team or group, or the club's administrators. */
@Component({
  selector: 'app-contacts',
  imports: [
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    ContactRowComponent,
    IonButton,
    IonButtons,
    IonContent,
    IonHeader,
    IonIcon,
    IonItem,
    IonItemOption,
    IonItemOptions,
    IonItemSliding,
    IonLabel,
    IonRefresher,
    IonRefresherContent,
    IonSearchbar,
    IonSkeletonText,
    IonTitle,
    IonToolbar,
    NgTemplateOutlet,
    ShirtNumberComponent,
    TranslatePipe,
  ],
  templateUrl: './contacts.page.html',
  styleUrl: './contacts.page.css',
})
export class ContactsPage {
  private readonly account = inject(UserAccountService);
  private readonly book = inject(AddressBookService);
  private readonly labelService = inject(ContactLabelService);
  private readonly utils = inject(ContactUtilsService);
  private readonly groups = inject(GroupMembersService);
  private readonly administrators = inject(IsVoucherAdminService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly sheets = inject(ActionSheetController);
  private readonly toasts = inject(ToastService);
  private readonly language = inject(LanguageService);

  /** Stands within another page. */
  readonly inline = input(false, { transform: booleanAttribute });
  /** A label's id, or "contactAdmins"; without it the whole club is listed. */
  readonly groupId = input<string | number>();
  /** After members were added. */
  readonly memberCount = output<number>();

  protected readonly isSupportUser = this.account.isSupportUser();
  private readonly currentUser = toSignal(this.account.currentUser, { initialValue: noUser });
  private readonly currentClub = toSignal(this.account.clubService.currentClub, { initialValue: noClub });
  private readonly labels = toSignal(this.labelService.currentContactLabels);
  private readonly everybody = toSignal(inject(ContactsListService).viewContacts);
  private readonly complete = toSignal(this.book.full2022AddressBookReady);

  protected readonly adminsOnly = computed(() => this.groupId() === 'contactAdmins');
  protected readonly group = computed(() => {
    const id = Number(this.groupId());
    return this.labels()?.find((label) => label.contactLabelId === id);
  });
  protected readonly isManager = computed(() => {
    const { addressLabels } = this.currentUser();
    const group = this.group();
    return (
      !!group &&
      !!this.labels() &&
      this.labelService.isContactLabelManager(addressLabels, [group.contactLabelId], this.currentUser())
    );
  });

  private readonly filter = computed(() => this.utils.setFirstContactsFilter(this.currentUser()));
  /** The members of this list in their order; undefined while they load. */
  protected readonly contacts = computed(() => {
    const everybody = this.everybody();
    const labels = this.labels();
    if (!everybody || !labels) return undefined;
    const group = this.group();
    const listed = group
      ? everybody.filter(({ addressLabels }) =>
          addressLabels.some((place) => isLive(place) && place.contactLabelId === group.contactLabelId),
        )
      : this.adminsOnly()
        ? everybody.filter(({ voucherAdministrator }) => voucherAdministrator)
        : filterMembers(everybody, this.filter());
    const named = this.utils.calcAllTeams(listed, labels, this.currentClub().addressBookId);
    if (group?.displayTeam) return this.utils.sortPlayers(named, group.contactLabelId);
    return group || this.adminsOnly() ? this.utils.sortContacts(named) : named;
  });
  protected readonly byId = computed(
    () => new Map(this.everybody()?.map((contact) => [contact.userAccountId, contact])),
  );
  protected readonly stillLoading = computed(() => !this.contacts() || !this.complete());

  protected readonly currentSearch = signal('');
  protected readonly viewContacts = computed(() =>
    searchMembers(this.contacts() ?? [], this.currentSearch()),
  );
  protected readonly doingBigPull = signal(false);
  protected readonly updateMessage = signal('');

  constructor() {
    addIcons({ chevronBack, ellipsisHorizontal, optionsOutline, people, personAddOutline });
    const actions = inject(UserActionService);
    effect(() => {
      if (this.viewContacts().length >= 5) actions.recordOnce('hasMembers');
    });
    this.book.awaited.next(true);
    inject(DestroyRef).onDestroy(() => this.book.awaited.next(false));
  }

  protected readonly byAccount = (_: number, { userAccountId }: Contact) => userAccountId;

  protected pulled({ target }: Event): void {
    void (target as HTMLIonRefresherElement)
      .getProgress()
      .then((progress) => this.doingBigPull.set(progress > BIG_PULL));
  }

  protected async refresh({ target }: RefresherCustomEvent): Promise<void> {
    const late = new Promise<undefined>((resolve) => setTimeout(resolve, PATIENCE));
    const changed = await Promise.race([this.book.wsSyncAddressBook(!this.doingBigPull()), late]);
    await target.complete();
    this.doingBigPull.set(false);
    if (!changed) return;
    const { userAccountId } = this.currentUser();
    const count = changed.filter((contact) => contact.userAccountId !== userAccountId).length;
    const text = count ? 'contactsPage.xNewContacts' : 'contactsPage.noNew';
    this.updateMessage.set(this.language.text(text, { count }));
    setTimeout(() => this.updateMessage.set(''), 2000);
  }

  /** To the page that led here, or for who came by an address, to all members. */
  protected back(): void {
    if (history.state?.navigationId > 1) this.navigation.back();
    else void this.navigation.navigateBack('/app/contacts');
  }

  protected async sortOptions(): Promise<void> {
    const filter = await this.modals.open(contactsFilter, { filter: this.filter() }, sheet);
    if (filter) await this.book.saveContactsFilter(filter);
  }

  protected async moreOptions(contact: Contact): Promise<void> {
    const user = `${contact.firstName} ${contact.lastName}`;
    const options = await this.sheets.create({
      header: this.language.text('events.detail.userOptions', { user }),
      buttons: [
        {
          text: this.language.text('contacts.editRoles'),
          handler: () => void this.modals.open(allocateUser, { userAccountId: contact.userAccountId }),
        },
        {
          text: this.language.text('contacts.remove'),
          role: 'destructive',
          handler: () => void this.remove(contact),
        },
        { text: this.language.text('contacts.cancel'), role: 'cancel' },
      ],
    });
    await options.present();
  }

  protected async remove(contact: Contact): Promise<void> {
    const group = this.group();
    if (group) await this.groups.remove(contact, group.contactLabelId);
  }

  protected async addTeamMember(): Promise<void> {
    const group = this.group();
    if (!group) return;
    const { clientSettings } = this.currentClub();
    if (clientSettings?.['squadsAdminOnly'] && !this.administrators.isVoucherAdmin(this.currentUser())) {
      return this.toasts.presentToast('contacts.newOnly', 'contacts.squadsDisabled');
    }
    const picked = await this.modals.open(memberPicker, {
      action: 'addToTeam',
      allowMultiple: true,
      parentSectionContactLabelIds: [group.parentSectionContactLabelId],
      excludedContacts: (this.contacts() ?? []).map(({ userAccountId }) => userAccountId),
    });
    if (typeof picked !== 'object') return;
    await this.groups.add(picked.contacts, group.contactLabelId);
    this.memberCount.emit(this.contacts()?.length ?? 0);
  }
}
