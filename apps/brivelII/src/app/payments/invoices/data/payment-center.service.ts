import { computed, inject, Injectable } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubMembersService } from '@app/contacts/data/club-members.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { NotificationService } from '@app/newsfeed/data/notification.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { runInBackground } from '@app/session/data/quietly';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { fullName, isInCurrentSeason, isLive, labelsById, treasurerLabelIds } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { filter, type Observable } from 'rxjs';
import { clubSections } from '../invoices.screens';
import { membersCenterColumns, withSelectedColumns, type TableColumns } from './centre-columns';
import { createTableMember, type TableMember } from './centre-member';

/** A table whose columns the user can choose. */
export interface PageWithColumns {
  columns: () => TableColumns;
  setColumns: (columns: TableColumns) => void;
}

/** What all tables of members share: the selected sections, the columns and the season. */
@Injectable({ providedIn: 'root' })
export class PaymentCenterService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly attributes = inject(UserAttributesService);
  private readonly clubs = inject(ClubService);
  private readonly clubMembers = inject(ClubMembersService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly notifications = inject(NotificationService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly rightsService = inject(RightsService);
  private readonly rights = this.rightsService.rights;
  private readonly storage = inject(KeyValueStorage);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  readonly membersFailed = this.clubMembers.membersFailed;
  private readonly newUserState = this.clubs.createClubState<Contact>();
  /** Emits members who have just joined, or were accepted or activated. */
  readonly newUsers: Observable<Contact | undefined> = this.newUserState;

  private readonly selectedSections = this.clubs.createClubState<ContactLabel[]>();
  private readonly excludedSectionsState = this.clubs.createClubState<ContactLabel[]>();
  private readonly shownSections = toSignal(this.selectedSections);
  readonly excludedSections = toSignal(this.excludedSectionsState);
  /** The text of the button for choosing sections. The selection applies to all tables. */
  readonly sectionButtonText = computed(() => {
    const [shown, excluded] = [this.shownSections(), this.excludedSections()].map((sections) =>
      sections?.map(({ name }) => name).join(', '),
    );
    const leftOut = excluded && this.language.text('clubSections.leftOut', { names: excluded });
    return [shown, leftOut].filter(Boolean).join(' · ') || this.language.text('clubSections.title');
  });
  private readonly season = this.clubs.createClubState<ClubSeason>();
  private readonly invoices = this.clubs.createClubState<Invoice[]>();
  private isTrackingNewMembers = false;

  /** The sections whose players are excluded from the tables. */
  get regExclusionGroups(): ContactLabel[] {
    return this.excludedSectionsState.value ?? [];
  }

  set regExclusionGroups(sections: ContactLabel[]) {
    this.excludedSectionsState.next(sections);
  }

  /** The season that the tables show. */
  get currentSeason(): ClubSeason | undefined {
    return this.season.value;
  }

  set currentSeason(season: ClubSeason | undefined) {
    this.season.next(season);
  }

  /** The season's invoices for memberships, as they were last loaded. */
  get backUpInvoices(): Invoice[] {
    return this.invoices.value ?? [];
  }

  set backUpInvoices(invoices: Invoice[]) {
    this.invoices.next(invoices);
  }

  /**
   * Emits all members, or undefined while they load. With `noLoad`, it only waits for them and doesn't load them
   * itself.
   */
  getMembers(noLoad = false): Observable<Contact[] | undefined> {
    this.trackNewMembers();
    this.newUserState.next(undefined);
    return this.clubMembers.getMembers(noLoad);
  }

  loadMembers(): Promise<void> {
    return this.clubMembers.loadMembers();
  }

  /** Clears the cached members, so that they are loaded again. */
  clearMembers(): void {
    this.clubMembers.clearMembers();
  }

  /** Returns a copy of a member with additional data for the tables, such as their family and teams. */
  calcFields(
    member: Contact,
    { addressBookId }: Pick<ClubRecord, 'addressBookId'>,
    members: ReadonlyMap<number, Contact>,
    labels: ContactLabel[] = this.labels.flattenLabelTree(),
  ): TableMember {
    return createTableMember(
      member,
      addressBookId,
      (id) => members.get(id),
      (contact) => this.contactUtils.calcTeams(contact, labels, addressBookId),
    );
  }

  membersCenterColumns(): TableColumns {
    return membersCenterColumns();
  }

  /** Lets the user choose the columns of a table. For a download, it returns them without changing the table. */
  async manageColumns(
    page: PageWithColumns,
    table: string,
    prefix = 'paymentsCenter',
    isDownload = false,
  ): Promise<TableColumns | undefined> {
    const columns = page.columns();
    const names = await this.alerts.chooseSeveral(
      `manageClub.paymentsCenter.selectColumns${isDownload ? 'ForDownload' : ''}`,
      undefined,
      Object.entries(columns)
        .filter(([, { optional }]) => optional)
        .map(([value, { visible: checked }]) => ({
          label: `manageClub.${prefix}.${table}.${value}`,
          value,
          checked,
        })),
      'Ok',
      { backdropDismiss: false },
    );
    if (!names) return isDownload ? columns : undefined;

    const chosen = withSelectedColumns(columns, names);
    if (!isDownload) {
      page.setColumns(chosen);
    }
    return chosen;
  }

  getStoredColumns(table: string, { club }: Pick<ClubRecord, 'club'>): Promise<string | undefined> {
    return this.storage.get(`columns.${table}.${club}`);
  }

  async setStoredColumns(
    table: string,
    columns: TableColumns,
    { club }: Pick<ClubRecord, 'club'>,
  ): Promise<void> {
    // If the device is full, the selection isn't stored, but the table still works.
    await this.storage.set(`columns.${table}.${club}`, JSON.stringify(columns)).catch(() => undefined);
  }

  async updateSavedSearchHelp(isShown: boolean): Promise<void> {
    await this.attributes.recordAttribute('adminSearchHelp', String(isShown));
  }

  /** The club's sections that the user manages. Administrators and treasurers get all of them. */
  async getClubSectionsIManage(): Promise<ContactLabel[]> {
    return (await this.getLabelsIManage()).filter(({ displayAddressBook }) => displayAddressBook);
  }

  /** The same, including teams and groups. */
  async getLabelsIManage(): Promise<ContactLabel[]> {
    const { addressLabels } = this.account.getCurrentUser();
    const { clubAdmin, isTreasurer } = this.rights();
    const seesAll = clubAdmin || isTreasurer;
    const labels = await firstDefinedValue(
      this.labels.getTeamsIManage(addressLabels, true, undefined, seesAll),
    );
    return labels.filter((label) => isLive(label) && isInCurrentSeason(label));
  }

  /** The sections of which the user is the treasurer. The club's treasurers get all of them. */
  async getClubSectionsAsTreasurer(): Promise<ContactLabel[]> {
    const labels = await firstDefinedValue(this.labels.getTeamsIManage([], true, undefined, true));
    const kept = (await this.rightsService.hasAnyRight('canManagePayments'))
      ? undefined
      : treasurerLabelIds(this.account.getCurrentUser().addressLabels, labelsById(labels));
    return labels.filter(
      (label) =>
        label.displayAddressBook &&
        isLive(label) &&
        isInCurrentSeason(label) &&
        (!kept || kept.has(label.contactLabelId)),
    );
  }

  /**
   * Lets the user select the sections for the tables. Returns false if there is nothing to choose from. Only tables of
   * members can also exclude sections. Without `canExclude`, the excluded ones stay as they are.
   */
  async clubSectionMenu(isAboutMoney = false, canExclude = true): Promise<boolean> {
    const sections = await (isAboutMoney ? this.getClubSectionsAsTreasurer() : this.getClubSectionsIManage());
    if (sections.length < 2) return false;

    const chosen = this.selectedSections.value ?? [];
    const excluded = canExclude ? this.regExclusionGroups : [];
    const choice = await this.modals.open(
      clubSections,
      { sections, chosen, excluded, canExclude },
      bottomSheet,
    );
    if (choice) {
      if (canExclude) {
        this.regExclusionGroups = choice.excluded;
      }
      this.selectedSections.next(choice.chosen);
    }
    return true;
  }

  /**
   * The selected sections. An empty list stands for the whole club, and undefined means that nothing was selected yet.
   */
  getCurrentClubSection(): Observable<ContactLabel[] | undefined> {
    return this.selectedSections;
  }

  setCurrentClubSection(sections: ContactLabel | ContactLabel[]): void {
    this.selectedSections.next([sections].flat());
  }

  /** Keeps the list of members up to date for administrators. */
  private trackNewMembers(): void {
    if (this.isTrackingNewMembers || !this.rights().clubAdmin) return;

    this.isTrackingNewMembers = true;
    const here = ({ addressBookId }: Contact) => addressBookId === this.clubs.getCurrentClub().addressBookId;
    const settings = () => this.clubs.getCurrentClub().registrationSettings ?? {};
    const isActive = ({ address }: Contact) => address.inactive === -1;
    this.wss.pushes('activateUser').subscribe(({ contact }) => {
      if (settings().newMembersInactive && here(contact) && isActive(contact)) {
        this.announceNewMember(contact, 'paymentCenter.memberActivated');
        runInBackground(this.clubMembers.admit(contact), 'The payment center');
      }
    });
    this.notifications.registeredUserBehaviour
      .pipe(filter((contact) => contact !== undefined))
      .subscribe((contact) => {
        const { newMembersInactive, waitingRoom } = settings();
        if (newMembersInactive || waitingRoom || !here(contact) || !isActive(contact)) return;
        this.announceNewMember(contact, 'paymentCenter.memberRegistered');
        runInBackground(this.clubMembers.change(contact), 'The payment center');
      });
    this.wss.pushes('acceptedUser').subscribe(({ contact }) => {
      if (!here(contact) || contact.address.acceptedById <= 0) return;
      this.announceNewMember(contact, 'paymentCenter.memberAccepted', 'paymentCenter.memberAccepted');
      runInBackground(this.clubMembers.admit(contact), 'The payment center');
    });
  }

  private announceNewMember(contact: Contact, known: string, unknown = 'paymentCenter.memberJoined'): void {
    const { firstName, lastName, userAccountId } = contact;
    const before = this.clubMembers.list?.find((member) => member.userAccountId === userAccountId);
    void this.toasts.presentToast(fullName({ firstName, lastName }), before ? known : unknown);
    if (this.clubMembers.list) {
      this.newUserState.next(contact);
    }
  }
}
