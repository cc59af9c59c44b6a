import { inject, Service } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { AdminSource } from '@app/area-slots';
import { memberPicker, type PickerInputs } from '@app/contacts/contacts.screens';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { contactDetail } from '@app/member/member.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { resultUnlessOffline } from '@app/shared/data/unless-offline';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { canManageEvent, canManageWithoutRole } from '@common/events';
import { fullName, labelsById } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Competition, EventFixture, EventUser, EventVenue } from '@common/wire/events';
import { ModalController } from '@ionic/angular/modal-controller';
import { NavController } from '@ionic/angular/nav-controller';
import {
  type CalendarButton,
  calendarPicker,
  type ChosenDates,
  competitionForm,
  datePicker,
  type EventRole,
  eventRolePicker,
  eventSettings,
  type ImportedCell,
  type ManagerAccess,
  venueForm,
  venueList,
} from '../events.screens';
import { EventFixtureService } from './event-fixture.service';
import { withMissingOptions } from './event-options';
import { type InviteeRow, sortListData } from './invitee-order';

export interface VenueOptions {
  /** Whether to offer only venues where visitors can check in. */
  kestro?: boolean;
  /** The name of the place in an import or a league, for a new venue. */
  suggestion?: ImportedCell;
  /** Whether administrators edit the list of venues, and don't choose one. */
  isAdminEdit?: boolean;
}

/** The dialogs in which people choose something for an event. Each method returns undefined if the person cancels. */
@Service()
export class EventPickersService {
  private readonly events = inject(EventFixtureService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly contactLabels = toSignal(this.labels.currentContactLabels);
  private readonly clubs = inject(ClubService);
  private readonly account = inject(UserAccountService);
  private readonly language = inject(LanguageService);
  private readonly alerts = inject(AlertsService);
  private readonly toasts = inject(ToastService);
  private readonly loader = inject(LoaderService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly modals = inject(ModalService);
  private readonly resolution = inject(ResolutionService);
  private readonly navigation = inject(NavController);
  private readonly modalController = inject(ModalController);
  private readonly sheets = inject(SheetsService);

  /**
   * Lets the person choose a day, or several with `multiple`. If the days are only `proposed`, the first choice
   * replaces them.
   */
  selectDates(
    dates: number | number[],
    multiple = false,
    proposed = false,
  ): Promise<ChosenDates | undefined> {
    return this.modals.open(datePicker, { dates, multiple, proposed }, sidePanel);
  }

  selectSeveralDates(dates: number[]): Promise<ChosenDates | undefined> {
    return this.selectDates(dates, true);
  }

  /** Lets the person choose where an event takes place. If a `venue` is given, the person can change that one. */
  async selectLocation(
    venue: EventVenue | undefined,
    event?: EventFixture,
    { kestro = false, suggestion, isAdminEdit = false }: VenueOptions = {},
  ): Promise<{ venue: EventVenue } | undefined> {
    if (venue) return this.editNewLocation(venue, event, undefined, isAdminEdit);

    const missing = suggestion?.value ?? '';
    const choice = await this.modals.open(venueList, { kestro, isAdminEdit, missing }, sidePanel);
    if (!choice) return undefined;
    if ('new' in choice) return this.editNewLocation(undefined, event, suggestion, isAdminEdit);
    if ('edit' in choice) return this.editNewLocation(choice.venue, event, undefined, isAdminEdit);
    return choice;
  }

  /** Lets an administrator edit the club's venues. After each venue, the list opens again until the person closes it. */
  async editVenues(): Promise<void> {
    const isAdminEdit = true;
    const openList = () =>
      this.modals.open(venueList, { kestro: false, isAdminEdit, missing: '' }, sidePanel);
    let choice = await openList();
    while (choice) {
      const venue = 'venue' in choice ? choice.venue : undefined;
      await this.editNewLocation(venue, undefined, undefined, isAdminEdit);
      choice = await openList();
    }
  }

  /** Opens the form for a venue, or for a new one. */
  editNewLocation(
    venue?: EventVenue,
    event?: EventFixture,
    suggestNewLocation?: ImportedCell,
    isAdminEdit = false,
  ): Promise<{ venue: EventVenue } | undefined> {
    const location = venue ?? this.blankVenue(event);
    return this.modals.open(venueForm, { location, suggestNewLocation, isAdminEdit }, sidePanel);
  }

  private blankVenue(event?: EventFixture): EventVenue {
    const { addressBookId } = this.clubs.getCurrentClub();
    return {
      addressId: -1,
      addressBookId,
      venueName: '',
      homeFixture: 'Unknown',
      address1: '',
      address2: '',
      address3: '',
      city: '',
      state: '',
      postCode: '',
      ...(event && { addressType: event.eventType }),
      country: this.account.getCurrentUser().countryName ?? '',
    };
  }

  /** Lets the person choose a league or cup, or create one for the team. Returns its id, or -1 for a friendly. */
  async selectCompetition(
    competitions: Competition[],
    contactLabel: ContactLabel | undefined,
    importData?: ImportedCell,
  ): Promise<number | undefined> {
    const chosen = await this.sheets.choose<number | 'new'>('events.newEvent.chooseCompetition', [
      { label: 'events.newEvent.multipleFixtures.friendly', value: -1 },
      ...competitions.map(({ title, competitionId }) => ({ label: title, value: competitionId })),
      { label: 'events.newEvent.addCompetition', value: 'new' },
    ]);
    if (chosen !== 'new') return chosen;

    const created = await this.modals.open(competitionForm, { contactLabel, importData }, sidePanel);
    return created?.competitionId;
  }

  /**
   * Lets the person choose members to invite. Returns an empty list if they want to add somebody new to the club
   * instead.
   */
  async addParticipants(options: PickerInputs): Promise<Contact[] | undefined> {
    const picked = await this.modals.open(memberPicker, options, sidePanel);
    if (picked === undefined) return undefined;
    if (picked === 'selectedNew') return [];

    const hasPickedSeveral = typeof picked === 'object';
    if (hasPickedSeveral) return picked.contacts;
    const contact = this.addressBook.getContactSync(picked);
    return contact && [contact];
  }

  /** Opens the settings of an event, and returns a changed copy of it. */
  async advancedSettings(event: EventFixture): Promise<EventFixture | undefined> {
    const copy = structuredClone(withMissingOptions(event));
    const result = await this.modals.open(eventSettings, { event: copy }, sidePanel);
    return result?.data;
  }

  /** Lets the person choose the role of somebody in this event. The result is for `setEventUserType`. */
  async editEventRoleMenu(eventUser: EventUser, event: EventFixture): Promise<EventRole | undefined> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return undefined;

    const contact = this.addressBook.getContactSync(eventUser.userAccountId);
    const access = contact ? this.managerAccess(contact, eventUser, event) : NO_MANAGER_ACCESS;
    const userWithContact = { ...eventUser, contact: contact ?? eventUser.contact };
    const inputs = { event, eventUser: userWithContact, ...access };
    return this.modals.open(eventRolePicker, inputs, { cssClass: 'modal-fullscreen-center' });
  }

  private managerAccess(contact: Contact, eventUser: EventUser, event: EventFixture): ManagerAccess {
    const { contactLabelIds, eventType, creatorId } = event;
    const labels = labelsById(this.contactLabels() ?? []);
    return {
      isManager: canManageEvent(event, contact, labels, eventUser),
      defaultManager: canManageWithoutRole(event, contact, labels),
      managerReason: {
        isAdmin: contact.voucherAdministrator,
        isCreator: creatorId === contact.userAccountId,
        teamManager: this.labels.isContactLabelManager(
          contact.addressLabels,
          contactLabelIds,
          contact,
          eventType,
        ),
      },
    };
  }

  /** Opens a member's page over the event. */
  viewContact(contactId: number, adminSource: AdminSource = ''): Promise<void> {
    return this.modals.open(contactDetail, { contactId, adminSource }, sidePanel);
  }

  /** Offers the calendars of the club's sections, in a menu beside the tapped button or at the bottom of a phone's screen. */
  async openClubSectionMenu(
    sections: ContactLabel[],
    { current, anchor }: { current?: number; anchor?: Event } = {},
  ): Promise<void> {
    const header = this.language.text('events.chooseSection');
    const buttons = this.calendarButtons(sections, current);
    if (!anchor || this.resolution.isMobileResolution) {
      const sheet = await this.sheets.create({ header, buttons });
      await sheet.present();
      return;
    }

    const chosenButton = await this.modals.open(calendarPicker, { header, buttons }, { openedBy: anchor });
    chosenButton?.handler?.();
  }

  private calendarButtons(sections: ContactLabel[], currentSectionId: number | undefined): CalendarButton[] {
    const linkButton = (text: string, path: string): CalendarButton => ({
      text,
      handler: () => void this.navigation.navigateRoot(path),
    });
    const otherSections = sections.filter(({ contactLabelId }) => contactLabelId !== currentSectionId);
    const buttons = otherSections.map(({ name, contactLabelId }) =>
      linkButton(name, `/app/events/section/${contactLabelId}`),
    );
    if (currentSectionId) {
      buttons.push(linkButton(this.language.text('dayCalendar.myCalendar'), '/app/events'));
    }
    return [...buttons, { text: this.language.text('Cancel'), role: 'cancel' }];
  }

  /**
   * Invites members one after another, and returns `rows` with them. Members whom the server refuses are left out, and
   * the person is told. Without a network, the invitations wait on the device.
   */
  async addContactsOneByOne(
    contacts: Contact[],
    { eventFixtureId }: EventFixture,
    rows: readonly InviteeRow[] = [],
  ): Promise<InviteeRow[]> {
    const invitedRows: InviteeRow[] = [];
    let isOffline = false;
    for (const contact of contacts) {
      const invitation = this.events.addEventFixtureUser(eventFixtureId, contact.userAccountId, true);
      // Once an invitation has to wait for a network, all that follow wait, too.
      const eventUser = isOffline
        ? 'waits'
        : await resultUnlessOffline(invitation, () => this.loader.isConnected());
      if (eventUser === 'waits') {
        isOffline = true;
      } else if (eventUser) {
        invitedRows.push({ eventStatus: 'maybe', eventUser: { ...eventUser, contact } });
      }
    }
    if (isOffline) {
      void this.toasts.presentToastWithOptions('events.detail.inviteWaits', undefined, undefined, 6000);
    } else {
      this.showInvitedToast(contacts, invitedRows);
    }
    return [...rows, ...invitedRows].sort(sortListData);
  }

  private showInvitedToast(contacts: Contact[], invitedRows: InviteeRow[]): void {
    const [firstRow] = invitedRows;
    if (contacts.length !== 1) {
      const count = invitedRows.length;
      void this.toasts.presentToast(this.language.text('events.detail.invitedMultiple', { count }));
    } else if (firstRow) {
      const name = { fullName: fullName(firstRow.eventUser.contact ?? {}) };
      void this.toasts.presentToast(this.language.text('events.detail.invitedSingle', name));
    }
  }

  /** Publishes the selected team. Returns false without a network. */
  async confirmTeam(eventFixtureId: number): Promise<boolean> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    const publishing = this.loader.withLoader(() => this.events.confirmTeam(eventFixtureId));
    void publishing.then((event) => {
      if (event) {
        void this.alerts.showMessage(
          'events.detail.teamsheetConfirmed',
          'events.detail.collectMatchFees',
          'events.detail.ok',
        );
      }
    });
    return true;
  }

  /**
   * Goes one step back from an event, whether it is shown on a stack, in a modal or as a page. A page then opens the
   * `fallback`.
   */
  async modalBack(event?: Event, fallback?: string): Promise<void> {
    const stack = visibleStacks('.modalBase').at(-1) ?? visibleStacks('.clubBase')[0];
    if (stack) {
      event?.stopPropagation();
      event?.preventDefault();
      const canGoBack = await stack.canGoBack();
      if (canGoBack) {
        await stack.pop();
        return;
      }
    }
    const hasClosedModal = await this.closeTopModal();
    if (!hasClosedModal && fallback) {
      await this.navigation.navigateBack(fallback);
    }
  }

  /** Closes the top modal. Returns false if none is open. */
  async closeTopModal(): Promise<boolean> {
    const topModal = await this.modalController.getTop();
    await topModal?.dismiss();
    return !!topModal;
  }
}

const NO_MANAGER_ACCESS: ManagerAccess = { isManager: false, defaultManager: false, managerReason: {} };

/** The visible stacks of pages with this CSS class. */
const visibleStacks = (selector: string): HTMLIonNavElement[] =>
  [...document.querySelectorAll<HTMLIonNavElement>(selector)].filter(
    ({ offsetWidth, offsetHeight }) => offsetWidth > 0 && offsetHeight > 0,
  );
