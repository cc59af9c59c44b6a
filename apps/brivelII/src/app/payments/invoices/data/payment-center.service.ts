import { computed, inject, Service } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubMembersService } from '@app/contacts/data/club-members.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { runInBackground } from '@app/session/data/run-in-background';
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
@Service()
export class PaymentCenterService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly attributes = inject(UserAttributesService);
  private readonly clubs = inject(ClubService);
  private readonly clubMembers = inject(ClubMembersService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly rightsService = inject(RightsService);
  private readonly rights = this.rightsService.rights;
  private readonly storage = inject(KeyValueStorage);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);

  readonly membersFailed = this.clubMembers.membersFailed;
  private readonly newUserState = this.clubs.createClubState<Contact>();
  /** Emits members who have just joined, or were accepted or activated. */
  readonly newUsers: Observable<Contact | undefined> = this.newUserState;

  private readonly selectedSectionsState = this.clubs.createClubState<ContactLabel[]>();
  private readonly excludedSectionsState = this.clubs.createClubState<ContactLabel[]>();
  private readonly selectedSections = toSignal(this.selectedSectionsState);
  readonly excludedSections = toSignal(this.excludedSectionsState);
  /** The text of the button for choosing sections. The selection applies to all tables. */
  readonly sectionButtonText = computed(() => {
    const selectedNames = sectionNames(this.selectedSections());
    const excludedNames = sectionNames(this.excludedSections());
    const excludedText = excludedNames
      ? this.language.text('clubSections.leftOut', { names: excludedNames })
      : '';
    const buttonText = [selectedNames, excludedText].filter(Boolean).join(' · ');
    return buttonText || this.language.text('clubSections.title');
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

  /** Keeps the list of members up to date for administrators. */
  private trackNewMembers(): void {
    if (this.isTrackingNewMembers || !this.rights().clubAdmin) return;

    this.isTrackingNewMembers = true;
    this.socket.pushes('activateUser').subscribe(({ contact }) => this.addActivatedMember(contact));
    this.clubMembers.newestMember
      .pipe(filter((contact) => contact !== undefined))
      .subscribe((contact) => this.addRegisteredMember(contact));
    this.socket.pushes('acceptedUser').subscribe(({ contact }) => this.addAcceptedMember(contact));
  }

  /** Adds a member whom an administrator has activated. */
  private addActivatedMember(contact: Contact): void {
    const { newMembersInactive } = this.clubs.getCurrentClub().registrationSettings ?? {};
    if (!newMembersInactive || !this.isInCurrentClub(contact) || !isActive(contact)) return;

    this.announceNewMember(contact, { textIfListed: 'paymentCenter.memberActivated' });
    runInBackground(this.clubMembers.updateAcceptedMember(contact), 'The payment center');
  }

  /** Adds somebody who has just joined a club that doesn't have to accept or activate new members. */
  private addRegisteredMember(contact: Contact): void {
    const { newMembersInactive, waitingRoom } = this.clubs.getCurrentClub().registrationSettings ?? {};
    const mustWait = newMembersInactive || waitingRoom;
    if (mustWait || !this.isInCurrentClub(contact) || !isActive(contact)) return;

    this.announceNewMember(contact, { textIfListed: 'paymentCenter.memberRegistered' });
    runInBackground(this.clubMembers.mergeMembers(contact), 'The payment center');
  }

  /** Adds somebody whom the club has accepted. */
  private addAcceptedMember(contact: Contact): void {
    const isNotAccepted = contact.address.acceptedById <= 0;
    if (isNotAccepted || !this.isInCurrentClub(contact)) return;

    const text = 'paymentCenter.memberAccepted';
    this.announceNewMember(contact, { textIfListed: text, textIfNew: text });
    runInBackground(this.clubMembers.updateAcceptedMember(contact), 'The payment center');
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
    const findContact = (userAccountId: number) => members.get(userAccountId);
    const teamNamesOf = (contact: Contact) => this.contactUtils.calcTeams(contact, labels, addressBookId);
    return createTableMember(member, addressBookId, findContact, teamNamesOf);
  }

  membersCenterColumns(): TableColumns {
    return membersCenterColumns();
  }

  /** Lets the user choose the columns of a table. For a download, it returns them without changing the table. */
  async manageColumns(
    page: PageWithColumns,
    tableName: string,
    textPrefix = 'paymentsCenter',
    isDownload = false,
  ): Promise<TableColumns | undefined> {
    const columns = page.columns();
    const header = isDownload
      ? 'manageClub.paymentsCenter.selectColumnsForDownload'
      : 'manageClub.paymentsCenter.selectColumns';
    const optionalColumns = Object.entries(columns).filter(([, column]) => column.optional);
    const choices = optionalColumns.map(([key, column]) => ({
      label: `manageClub.${textPrefix}.${tableName}.${key}`,
      value: key,
      checked: column.visible,
    }));
    const selectedKeys = await this.alerts.chooseSeveral(header, undefined, choices, 'Ok', {
      backdropDismiss: false,
    });
    if (!selectedKeys) return isDownload ? columns : undefined;

    const selectedColumns = withSelectedColumns(columns, selectedKeys);
    if (!isDownload) {
      page.setColumns(selectedColumns);
    }
    return selectedColumns;
  }

  getStoredColumns(tableName: string, { club }: Pick<ClubRecord, 'club'>): Promise<string | undefined> {
    return this.storage.get(`columns.${tableName}.${club}`);
  }

  async setStoredColumns(
    tableName: string,
    columns: TableColumns,
    { club }: Pick<ClubRecord, 'club'>,
  ): Promise<void> {
    // If the device is full, the selection isn't stored, but the table still works.
    await this.storage.set(`columns.${tableName}.${club}`, JSON.stringify(columns)).catch(() => undefined);
  }

  async updateSavedSearchHelp(isShown: boolean): Promise<void> {
    await this.attributes.recordAttribute('adminSearchHelp', String(isShown));
  }

  /** The club's sections that the user manages. Administrators and treasurers get all of them. */
  async getClubSectionsIManage(): Promise<ContactLabel[]> {
    const labels = await this.getLabelsIManage();
    return labels.filter((label) => label.displayAddressBook);
  }

  /** The sections, teams and groups that the user manages. Administrators and treasurers get all of them. */
  async getLabelsIManage(): Promise<ContactLabel[]> {
    const { addressLabels } = this.account.getCurrentUser();
    const { clubAdmin, isTreasurer } = this.rights();
    const seesAll = clubAdmin || isTreasurer;
    const labels = await firstDefinedValue(
      this.labels.getLabelsIManage(addressLabels, { wholeTree: seesAll }),
    );
    return labels.filter((label) => isLive(label) && isInCurrentSeason(label));
  }

  /** The sections of which the user is the treasurer. The club's treasurers get all of them. */
  async getClubSectionsAsTreasurer(): Promise<ContactLabel[]> {
    const labels = await firstDefinedValue(this.labels.getLabelsIManage([], { wholeTree: true }));
    const sections = labels.filter(
      (label) => label.displayAddressBook && isLive(label) && isInCurrentSeason(label),
    );
    const isClubTreasurer = await this.rightsService.hasAnyRight('canManagePayments');
    if (isClubTreasurer) return sections;

    const { addressLabels } = this.account.getCurrentUser();
    const treasurerIds = treasurerLabelIds(addressLabels, labelsById(labels));
    return sections.filter((section) => treasurerIds.has(section.contactLabelId));
  }

  /**
   * Lets the user select the sections for the tables. Returns false if there is nothing to choose from. Only tables of
   * members can also exclude sections. Without `canExclude`, the excluded ones stay as they are.
   */
  async clubSectionMenu({ isAboutMoney = false, canExclude = true } = {}): Promise<boolean> {
    const sections = await (isAboutMoney ? this.getClubSectionsAsTreasurer() : this.getClubSectionsIManage());
    if (sections.length < 2) return false;

    const inputs = {
      sections,
      chosen: this.selectedSectionsState.value ?? [],
      excluded: canExclude ? this.regExclusionGroups : [],
      canExclude,
    };
    const selection = await this.modals.open(clubSections, inputs, bottomSheet);
    if (selection && canExclude) {
      this.regExclusionGroups = selection.excluded;
    }
    if (selection) {
      this.selectedSectionsState.next(selection.chosen);
    }
    return true;
  }

  /**
   * The selected sections. An empty list stands for the whole club, and undefined means that nothing was selected yet.
   */
  getCurrentClubSection(): Observable<ContactLabel[] | undefined> {
    return this.selectedSectionsState;
  }

  setCurrentClubSection(sections: ContactLabel | ContactLabel[]): void {
    this.selectedSectionsState.next([sections].flat());
  }

  private isInCurrentClub(contact: Contact): boolean {
    return contact.addressBookId === this.clubs.getCurrentClub().addressBookId;
  }

  /** Shows a message about a member. Its text depends on whether they were already in the list of members. */
  private announceNewMember(
    contact: Contact,
    { textIfListed, textIfNew = 'paymentCenter.memberJoined' }: { textIfListed: string; textIfNew?: string },
  ): void {
    const { firstName, lastName, userAccountId } = contact;
    const isListed = !!this.clubMembers.list?.some((member) => member.userAccountId === userAccountId);
    const text = isListed ? textIfListed : textIfNew;
    void this.toasts.presentToast(fullName({ firstName, lastName }), text);
    if (this.clubMembers.list) {
      this.newUserState.next(contact);
    }
  }
}

const isActive = ({ address }: Contact) => address.inactive === -1;

function sectionNames(sections: ContactLabel[] | undefined): string {
  return (sections ?? []).map(({ name }) => name).join(', ');
}
