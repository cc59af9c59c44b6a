import { inject, Injectable } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { broadcastComposer } from '@app/chats/chats.screens';
import { ChatService } from '@app/chats/data/chat.service';
import { OpenChatService } from '@app/chats/data/open-chat.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { SimpleScoreService } from '@app/shared/data/simple-score.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { isSelected } from '@common/events';
import { dependantIdsOf, managerLabelIds } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Competition, EventFixture, EventUser } from '@common/wire/events';
import { NavController } from '@ionic/angular/nav-controller';
import { EventFixtureService } from './event-fixture.service';
import { EventPickersService } from './event-pickers.service';
import { eventTable, invitedPeopleTable } from './event-tables';
import { answerIn } from './invited';

/** A list of an event's people, such as those with the same answer. */
export type InviteList =
  'invited' | 'selected' | 'available' | 'maybe' | 'notAvailable' | 'unknown' | 'attendance';

/** Sends messages to the people of an event, and downloads its lists. */
@Injectable({ providedIn: 'root' })
export class EventMessagesService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chats = inject(ChatService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly clubs = inject(ClubService);
  private readonly contactLabels = toSignal(inject(ContactLabelService).currentContactLabels);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(EventFixtureService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly pickers = inject(EventPickersService);
  private readonly resolution = inject(ResolutionService);
  private readonly scores = inject(SimpleScoreService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  private readonly account = inject(UserAccountService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly downloads = inject(DownloadCVSService);

  /** Opens the chat for the selected players, their parents and the managers of their team. */
  async matchDayChat(selected: readonly EventUser[], event: EventFixture): Promise<void> {
    const { userAccountId, addressLabels, dependants } = this.account.getCurrentUser();
    const { eventUserStatus: own, contactLabelIds } = event;
    // Clubs have their own names for managers, such as "Coach".
    const managed = managerLabelIds(addressLabels);
    const isManager = own?.userType
      ? own.userType.toLowerCase() === 'manager'
      : contactLabelIds.some((id) => managed.has(id));
    const people = own && isManager ? [...selected, own] : selected;
    const family = [userAccountId, ...dependantIdsOf({ dependants }, event.addressBookId)];
    const member = family.find((id) => people.some((user) => user.userAccountId === id));
    if (!member) {
      return void this.alerts.showMessage(
        'events.matchDayChat.notInTeam',
        'events.matchDayChat.notInTeamText',
      );
    }

    const find = () => this.findAndOpenEventChat(event, true, people, member);
    // Only a new chat needs a network. Without the loader, it might open much later, when the network is back.
    const isThere = !!event.conversationMap?.SelectedTeam;
    const conversationId = await (isThere ? find() : this.loader.withLoader(find));
    if (conversationId) {
      await this.openChat(conversationId);
    }
  }

  /**
   * Finds the chat of the selected players. With `create`, it creates a missing one. Returns null if there is no chat.
   */
  async findAndOpenEventChat(
    event: EventFixture,
    create: boolean,
    selected: readonly EventUser[],
    userAccountId: number,
  ): Promise<number | null> {
    const { eventFixtureId, conversationMap } = event;
    const known = conversationMap?.SelectedTeam;
    if (known) {
      if (selected.some((user) => user.userAccountId === userAccountId)) return known;
      if (!create) return null;
      const { chat } = await this.chats.getConversation(known, true);
      if (chat?.conversationId) return chat.conversationId;
      void this.alerts.showMessage(undefined, 'events.matchDayChat.notFound');
      return null;
    }

    const fresh = await this.events.getEventFixture(eventFixtureId);
    if (!fresh) return null;
    // Somebody has created the chat on another device in the meantime.
    if (fresh.conversationMap?.SelectedTeam) {
      return this.findAndOpenEventChat(fresh, create, selected, userAccountId);
    }
    if (!create) return null;

    const wish = { conversationType: 'SelectedTeam', eventFixtureId } as const;
    const conversationId = (await this.chats.createOrFindConversation(wish))?.conversationId;
    if (!conversationId) return null;

    const linked = { ...fresh, conversationMap: { SelectedTeam: conversationId } };
    await this.events.mergeEvents([linked], { knownOnly: true });
    return conversationId;
  }

  /** Opens a chat from an event. If the event was opened from the list of chats, the chat replaces it. */
  async openChat(conversationId: number): Promise<void> {
    if (!location.pathname.includes('app/chats'))
      return this.chatOpener.navToParamFake({ chatId: conversationId });
    await this.pickers.closeTopModal();
    const suffix = this.resolution.isMobileResolution ? '' : '-md';
    await this.navigation.navigateBack(`/app/chats/open${suffix}/${conversationId}`);
  }

  /** Writes to all invited people, or to those with a certain answer, as the person chooses. */
  async messageInvited(event: EventFixture, invited: readonly EventUser[]): Promise<void> {
    const lists: [InviteList, readonly EventUser[]][] = [
      ['unknown', invited.filter((user) => !answerIn(event, user))],
      ['available', invited.filter((user) => answerIn(event, user) === 'Yes')],
      ['selected', invited.filter(isSelected)],
    ];
    const parts = lists.filter(([, { length }]) => length && length < invited.length);
    const list = parts.length ? await this.chooseRecipients([...parts, ['invited', invited]]) : 'invited';
    const people = list === 'invited' ? invited : parts.find(([key]) => key === list)?.[1];
    if (list && people) {
      await this.sendEventBroadcastMessage(event, people, list);
    }
  }

  /** How many people get a message from the signed-in person. */
  private recipientCount(people: readonly EventUser[]): number {
    const me = this.account.getCurrentUser().userAccountId;
    return this.withMemberRecords(people).filter(({ contact }) => contact.userAccountId !== me).length;
  }

  private chooseRecipients(
    lists: readonly [InviteList, readonly EventUser[]][],
  ): Promise<InviteList | undefined> {
    const choices = lists.map(([value, people]) => ({
      label: this.language.text(`eventMessaging.messageAll.${value}`, { count: this.recipientCount(people) }),
      value,
    }));
    return this.sheets.choose('eventMessaging.toWhom', choices);
  }

  /** Sends a message to some of an event's people, or only a notification if `asNotification` is set. */
  async sendEventBroadcastMessage(
    event: EventFixture,
    invitees: readonly EventUser[],
    messageType: InviteList,
    asNotification = false,
  ): Promise<void> {
    const own = this.account.getCurrentUser().userAccountId;
    const recipientUserAccounts = this.withMemberRecords(invitees)
      .map(({ contact }) => contact)
      .filter(({ userAccountId }) => userAccountId !== own);
    const count = recipientUserAccounts.length;
    void this.toasts.presentToast(this.language.text(`eventMessaging.messageAll.${messageType}`, { count }));
    const sendType = asNotification ? 'notification' : 'broadcast';
    const about = { event, recipientUserAccounts, messageType };
    await this.modals.open(
      broadcastComposer,
      { sendType, showChoice: false, isModal: true, ...about },
      sidePanel,
    );
  }

  /** Downloads a table of an event's people. */
  async inviteDataDownload(
    event: EventFixture,
    invitees: readonly EventUser[],
    list: InviteList,
  ): Promise<void> {
    const { addressBookId } = this.clubs.getCurrentClub();
    const rows = this.withMemberRecords(invitees).map(({ contact, eventUser }) => ({
      contact,
      eventUser,
      teams:
        event.eventType === 'Fixture'
          ? undefined
          : this.contactUtils.calcTeams(contact, this.contactLabels() ?? [], addressBookId),
    }));
    const count = rows.length;
    void this.toasts.presentToast(this.language.text(`eventDownload.downloadAll.${list}`, { count }));
    const { header, cells } = invitedPeopleTable(rows, event.eventType, list === 'invited');
    await this.downloads.makeCVS(header, cells, `inviteData_${list}`);
  }

  /** Downloads a table of events. In `competitions`, -1 stands for friendlies. */
  async download(
    events: readonly EventFixture[],
    labels: ReadonlyMap<number, ContactLabel>,
    competitions: ReadonlyMap<number, Pick<Competition, 'title'>>,
  ): Promise<void> {
    const { header, cells } = eventTable(events, {
      labels,
      competitions,
      format: (time, format) => this.dates.toFormat(time, format),
      score: (event) => this.scores.formatResult(event),
    });
    await this.downloads.makeCVS(header, cells, 'events');
  }

  /** The member records of invited people. Unknown people are left out. */
  private withMemberRecords(invitees: readonly EventUser[]): { contact: Contact; eventUser: EventUser }[] {
    return invitees.flatMap((eventUser) => {
      const contact = eventUser.contact ?? this.addressBook.getContactSync(eventUser.userAccountId);
      return contact ? [{ contact, eventUser }] : [];
    });
  }
}
