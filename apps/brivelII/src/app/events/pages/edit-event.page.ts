/*
 * Edits an event as a set of changes on top of the stored version, which the form service holds
 * and merges. Inputs flow into that service, the handlers add edits to it, and the derived values
 * here read the merged event back. Saving runs through checks, the choice of other events in a
 * series and, where needed, a question about notifying people; only then is anything sent. When a
 * newer stored version arrives meanwhile, the edits are adapted to it and the changed fields are
 * named. Cancelling, restoring and deleting have their own paths, which close the form on success.
 */
import {
  afterNextRender,
  afterRenderEffect,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  Injector,
  input,
  linkedSignal,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { KeyboardService } from '@app/platform/data/keyboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { RightsService } from '@app/session/data/rights.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { CropperService } from '@app/shared/data/images/cropper.service';
import { currencySymbol } from '@app/shared/data/texts';
import { SelectTextDirective } from '@app/shared/directives/select-text.directive';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { canDeleteEvent, isExistingEvent, isVisibleToInvitees } from '@common/events';
import { isDeepEqual } from '@common/merge-changes';
import { withHomeOrAway } from '@common/scores';
import type { EventFixture, HomeFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventRowComponent } from '../components/event-row.component';
import { EventTimeComponent } from '../components/event-time.component';
import { ScoreHolderComponent } from '../components/score-holder.component';
import { CompetitionsService } from '../data/competitions.service';
import { EventCancellationService } from '../data/event-cancellation.service';
import { EventChangesService } from '../data/event-changes.service';
import { EventDraftService } from '../data/event-draft.service';
import {
  changedSettings,
  changedVisibleFields,
  editsForNewDay,
  editsForNewerVersion,
  editsForNewStart,
  type EventTime,
  firstMissingField,
  includeNewMembers,
  lacksOpponent,
  parseTimeOnDay,
  suggestedTime,
} from '../data/event-edits';
import { EventFeesService } from '../data/event-fees.service';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { EventFormService } from '../data/event-form.service';
import { EventPickersService } from '../data/event-pickers.service';
import { EventPlacesService } from '../data/event-places.service';
import { EventProductsService } from '../data/event-products.service';
import { EventRightsService } from '../data/event-rights.service';
import { withTimesOnStartDay } from '../data/event-times';
import { resultOf } from '../data/match-result';
import { notesAsMarkup, notesAsText } from '../data/note-text';
import { countUnreachable } from '../data/unreachable-invitees';
import { cleanVenue } from '../data/venue-fields';
const IMAGE_WIDTH = 600;
const IMAGE_HEIGHT = 300;
const FOCUS_DELAY_MS = 150;
const REMINDER_DELAY_MS = 500;

interface NotificationOptions {
  /** Whether the invited people are notified. */
  sendPrompts: boolean;
  /**
   * Left out, it counts as false. Only the reminders that are sent on opening set it.
   */
  onlyNonResponders?: boolean;
}

/** The form for a new or existing event. While it is open, it takes over what other managers change. */
@Component({
  selector: 'app-edit-event',
  providers: [EventCancellationService, EventPlacesService, EventFormService, EventDraftService],
  imports: [
    ionic,
    ModalHeadComponent,
    DateTimePipe,
    EventCardComponent,
    EventRowComponent,
    EventTimeComponent,
    ScoreHolderComponent,
    SelectTextDirective,
    TranslatePipe,
  ],
  templateUrl: './edit-event.page.html',
  styleUrl: './edit-event.page.css',
})
export class EditEventComponent extends FormScreen<void> {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly cancellation = inject(EventCancellationService);
  protected readonly places = inject(EventPlacesService);
  /**
   * The component provides this service itself, so each open form has its own edits. The same goes
   * for the places, the draft and the cancellation.
   */
  protected readonly form = inject(EventFormService);
  private readonly draft = inject(EventDraftService);
  private readonly injector = inject(Injector);
  private readonly events = inject(EventFixtureService);
  protected readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly fees = inject(EventFeesService);
  private readonly eventProducts = inject(EventProductsService);
  private readonly pickers = inject(EventPickersService);
  private readonly changes = inject(EventChangesService);
  private readonly rights = inject(RightsService).rights;
  private readonly addressBook = inject(AddressBookService);
  protected readonly eventRights = inject(EventRightsService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly cropper = inject(CropperService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);
  private readonly keyboard = inject(KeyboardService);
  private readonly offlineCheck = inject(OfflineCheckService);

  protected readonly currencySign = computed(() => currencySymbol(this.form.club().currency || 'gbp'));

  readonly eventFixtureId = input.required<number>();
  readonly externalEvent = input<EventFixture>();
  readonly duplicate = input<boolean>();
  /** Whether to save at once and remind the people who haven't answered. */
  readonly sendReminders = input<boolean>();
  /**
   * Only the starting value of notify. If it is left out, people are notified unless the person
   * switches that off.
   */
  readonly sendPrompts = input<boolean>();

  protected readonly teamsSentence = computed(() => {
    const event = this.form.event();
    const isForAll =
      event?.eventType === 'Social' &&
      this.generalUtils.isForWholeClub(event, this.eventRights.allLabels() ?? []);
    if (isForAll) return this.language.text('event.everyone');
    return this.generalUtils.getTeamsSentence(this.form.eventContactLabels(), 'Training');
  });
  private readonly allCompetitions = toSignal(inject(CompetitionsService).watchCompetitions);
  protected readonly competitions = computed(() => {
    // Only the first team decides which competitions are offered, even if the event has several.
    // Until the competitions have loaded, the result is undefined rather than an empty list.
    const teamId = this.form.eventContactLabels()[0]?.contactLabelId;
    return this.allCompetitions()?.filter(({ competitionLabels }) =>
      competitionLabels?.some(({ contactLabelId }) => contactLabelId === teamId),
    );
  });
  /**
   * Whether the person would still manage the event if it limited its managers. Otherwise they couldn't undo that
   * setting.
   */
  protected readonly wouldStayManager = computed(() => {
    const event = this.form.event();
    if (!event || this.form.isNew()) return true;

    // Tries the setting on a copy, so asking the question doesn't change the event.
    const responseOptions = { ...event.responseOptions, limitManagers: true };
    return this.eventRights.canManage({ ...event, responseOptions });
  });
  /**
   * The texts exactly as they were typed. The event's own texts have no space at the end, which people type before the
   * next word.
   */
  private readonly typedTexts = signal<{ kit?: string; notes?: string }>({});
  /**
   * A text that was typed wins, even an empty one, because ?? passes over only null and undefined.
   * Without this, typing 'Blue ' could come back as 'Blue' and the next word would stick to it.
   */
  protected readonly decodedKit = computed(
    () => this.typedTexts().kit ?? notesAsText(this.form.event()?.kit),
  );
  protected readonly decodedNotes = computed(
    () => this.typedTexts().notes ?? notesAsText(this.form.event()?.notes),
  );
  protected readonly image = computed(() => {
    const { imageData, imageUrl } = this.form.event() ?? {};
    // A newly cropped picture comes before the stored one, so it shows before it is uploaded. A
    // stored URL of '-1' counts as no picture, just like an empty one.
    return imageData ?? (imageUrl && imageUrl !== '-1' ? toMediaUrl(imageUrl) : '');
  });

  /** The names of the fields that other people have changed since the form was opened. */
  protected readonly fieldsChangedByOthers = signal<string[]>([]);
  protected readonly sides: HomeFixture[] = ['Home', 'Away'];
  protected readonly showNotificationTextHolder = signal(false);
  private readonly notificationQuestion = viewChild<ElementRef<HTMLElement>>('lastQuestion');
  /**
   * Starts from the input, but the person can change it before answering the question.
   */
  protected readonly notify = linkedSignal(() => this.sendPrompts() ?? true);
  protected readonly notificationText = signal('');
  /** Whether people are notified of the event for the first time. */
  protected readonly isFirstNotification = computed(() => {
    if (this.form.isNew()) return true;
    // Looks at the event without the edits, because what counts is whether people could see it
    // before this save.
    const event = this.form.originalEvent();
    return !!event && !isVisibleToInvitees(event, event.eventUsersData?.data ?? []);
  });
  /** The invited people whom a notification can't reach, because they have never opened the app. */
  protected readonly unreachableInvitees = computed(() => {
    const event = this.form.event();
    const members = this.eventRights.members();
    // The count is needed only beside the notification question, so it stays at zero until that is
    // shown or while the members are still loading.
    if (!this.showNotificationTextHolder() || !event || !members) {
      return { count: 0, isAll: false, isNobody: false };
    }
    const { userAccountId } = this.eventRights.currentUser();
    const invitees = countUnreachable(event, members, this.eventRights.allLabels() ?? [], userAccountId);
    // Only a new event can have nobody to notify. An existing one may have invited people who aren't loaded yet.
    return { ...invitees, isNobody: invitees.isNobody && this.form.isNew() };
  });
  protected readonly canDelete = computed(() => {
    const { userAccountId } = this.eventRights.currentUser();
    const { clubAdmin } = this.rights();
    const event = this.form.event();
    return !!event && canDeleteEvent(event, { userAccountId, clubAdmin }, this.form.club());
  });

  /** Whether the last attempt to save has failed. */
  protected readonly hasSaveFailed = signal(false);
  /**
   * Checks the required fields and the connection before asking anything, so nobody answers
   * questions for a save that can't happen. Ends in one of several ways: restored, saved with
   * other events, saved silently, or waiting for the answer about notifications.
   */
  protected readonly save = new Task(async () => {
    const event = this.form.event();
    if (!event || !this.checkRequiredFields(event)) return;
    if (await this.failsOffline()) return;

    // A new day for a cancelled event usually means that it takes place after all.
    const hasNewDay = this.form.isCancelled() && 'startDate' in this.form.edits() && !this.form.isOver();
    // Someone who declines to restore still gets the new day saved. The event then stays
    // cancelled, so no notification is offered below.
    if (hasNewDay && (await this.changes.askToRestore(event, true))) {
      await this.restoreAndClose(event);
      return;
    }

    const needsNoNotification =
      this.form.isOver() || this.form.isCancelled() || event.publishOptions?.draftEvent;
    const otherEvents = await this.changes.chooseOtherEvents(
      event,
      this.form.edits(),
      undefined,
      this.form.eventBeforeSeriesChange,
    );
    // No list at all stops the save and leaves the edits in the form. An empty list goes on with
    // this event alone.
    if (!otherEvents) return;

    if (otherEvents.length) {
      await this.updateAll(event, otherEvents);
    } else if (needsNoNotification) {
      await this.doSave({ sendPrompts: false });
    } else {
      // Nothing is saved yet. The question appears, and saveAndNotify does the saving once it is
      // answered.
      this.showNotificationTextHolder.set(true);
    }
  });

  protected readonly saveAndNotify = new Task(async () => {
    // Checks the connection again, because it may have been lost while the question was on the
    // screen.
    if (await this.failsOffline()) return;
    await this.doSave({ sendPrompts: this.notify() });
  });
  /**
   * The action is also the name of the method that runs, so renaming one of the three methods
   * means renaming its action too. They share one task, so its running state covers them all.
   */
  protected readonly changeEventState = new Task((action: 'cancelEvent' | 'unCancelEvent' | 'deleteEvent') =>
    this[action](),
  );
  /** Whether the server is being asked what was paid for the event, before it can be deleted. */
  protected readonly deleting = signal(false);

  constructor() {
    super();
    // The form service can't read this component's inputs, so they are copied to it, again
    // whenever one of them changes.
    effect(() => {
      this.form.eventFixtureId.set(this.eventFixtureId());
      this.form.externalEvent.set(this.externalEvent());
      this.form.duplicate.set(!!this.duplicate());
    });
    // A plain variable rather than a signal, so that remembering the version doesn't run the
    // effect again.
    let lastVersion: EventFixture | undefined;
    effect(() => {
      const storedEvent = this.form.storedEvent();
      if (!storedEvent) return;

      const previousVersion = lastVersion;
      lastVersion = storedEvent;
      // Only a new stored version may trigger the comparison. If signals read inside it were
      // tracked, a change to one of them would run the effect again with the same event as both
      // the previous and the current version.
      untracked(() => this.showChangesByOthers(previousVersion, storedEvent));
    });
    // Moves the focus to the question, because it appears far from the button that was tapped.
    afterRenderEffect(() => {
      const question = this.notificationQuestion()?.nativeElement;
      // The footer with the question is drawn a moment later.
      if (question) {
        setTimeout(() => question.focus(), FOCUS_DELAY_MS);
      }
    });
    // Waits until the event has loaded, then stops itself before the preparation, so later
    // versions don't prepare the form again. The effect first runs after the constructor, when
    // prepareOnce already has its value.
    const prepareOnce = effect(() => {
      const event = this.form.originalEvent();
      if (!event) return;
      prepareOnce.destroy();
      untracked(() => this.prepareForm(event));
    });
  }

  protected updateOpponent(opponent: string): void {
    const originalEvent = this.form.originalEvent();
    // For the opponent 'Lions', the title becomes 'vs Lions'. When the opponent is cleared, the
    // original title returns only if the original event had no opponent either; otherwise the
    // title becomes empty, because the old one may still name the opponent.
    const titleWithoutOpponent = originalEvent && lacksOpponent(originalEvent) ? originalEvent.title : '';
    this.form.changeEvent({ opponent, title: opponent ? `vs ${opponent}` : titleWithoutOpponent });
  }

  /** Takes over only the fields of the result that have changed, because other people may be changing the rest. */
  protected scoreChange(changedEvent: EventFixture): void {
    const currentEvent = this.form.event();
    // Compares by content, because an equal object that was merely created anew would otherwise
    // count as a change and override what others have entered.
    const changedFields = Object.entries(resultOf(changedEvent)).filter(([name, value]) => {
      const currentValue = currentEvent?.[name as keyof EventFixture];
      return !isDeepEqual(value, currentValue);
    });
    this.form.changeEvent(Object.fromEntries(changedFields));
  }

  /**
   * Whether a home match is at an away venue, or an away match at a home venue. This is easily overlooked when a league
   * swaps home and away.
   */
  protected readonly isVenueOfOtherSide = computed(() => {
    const { homeFixture, locationAddress } = this.form.event() ?? {};
    // Finding both values in the pair means that they differ, in either order. For a home match at
    // a venue without a side, the pair is 'Home' and undefined, which raises no warning.
    const sides = [homeFixture, locationAddress?.homeFixture];
    return this.form.isMatch() && sides.includes('Home') && sides.includes('Away');
  });

  protected toggleHomeAway(homeFixture: HomeFixture): void {
    const event = this.form.event();
    const changes = event ? withHomeOrAway(event, homeFixture) : { homeFixture };
    this.form.changeEvent(changes);
  }

  protected addTime(field: EventTime): void {
    const event = this.form.event();
    if (!event) return;

    const time = suggestedTime(event, field, this.dates);
    // Corrects the suggestion on a copy that holds all the event's times, then takes over only the
    // requested field. Corrections to the other times thus don't become edits.
    const correctedEvent = withTimesOnStartDay({ ...event, [field]: time }, this.dates);
    this.form.changeEvent({ [field]: correctedEvent[field] });
  }

  protected updateTime(field: EventTime, text: string): void {
    const event = this.form.event();
    if (!event) return;

    const time = parseTimeOnDay(event.startDate, text, this.dates);
    // A text that can't be read as a time leaves the event as it was. The comparison with
    // undefined keeps a valid result of 0.
    if (time === undefined) return;

    // The match time goes through editsForNewStart, which works from the whole event, while the
    // other times replace just their own field.
    if (field === 'matchTime') {
      this.form.changeEvent(editsForNewStart(event, time, this.dates));
    } else {
      this.form.changeEvent({ [field]: time });
    }
  }

  protected clearTime(field: EventTime): void {
    // Clearing is an edit with the value -1, not the removal of an edit. Removing it would bring
    // back the stored time.
    this.form.changeEvent({ [field]: -1 });
  }

  protected async selectDates(): Promise<void> {
    const event = this.form.event();
    if (!event) return;

    // Only a new training can have several dates. Any other event passes and receives a single
    // date.
    const canSelectSeveral = this.form.isNew() && event.eventType === 'Training';
    const isSuggestedDate = !this.form.edits().dates;
    const chosen = await this.pickers.selectDates(
      canSelectSeveral ? (event.dates ?? [event.startDate]) : event.startDate,
      canSelectSeveral,
      isSuggestedDate,
    );
    // The first date becomes the event's own day, and the whole list is kept beside it. For three
    // chosen dates, the event moves to the first and edits.dates holds all three. Without a date,
    // such as after an empty choice, nothing changes.
    const firstDate = chosen?.dates?.[0] ?? chosen?.date;
    if (firstDate === undefined) return;

    const edits = editsForNewDay(event, firstDate, this.dates);
    if (canSelectSeveral) {
      edits.dates = chosen?.dates;
    }
    this.form.changeEvent(edits);
  }

  protected async selectTeamsGroups(): Promise<void> {
    const event = this.form.event();
    if (!event) return;

    const { eventType, contactLabelIds } = event;
    const chosenLabels = await this.teamChooser.chooseTeams(this.eventRights.currentUser(), 'event', {
      eventType,
      contactLabelIds,
    });
    // Only a missing result leaves the groups alone. An empty list is a valid choice and goes on.
    if (!chosenLabels) return;

    const chosenIds = chosenLabels.map(({ contactLabelId }) => contactLabelId);
    const isSocial = eventType === 'Social';
    // A social event also considers the groups it had before and all labels of the club. Other
    // types take exactly the chosen groups.
    this.form.changeEvent({
      contactLabelIds: isSocial
        ? includeNewMembers(chosenIds, contactLabelIds, this.eventRights.allLabels() ?? [])
        : chosenIds,
    });
  }

  protected async selectLocation(): Promise<void> {
    const event = this.form.event();
    // An address that is already there isn't replaced here, so the picker opens only for an event
    // without one.
    if (!event || event.locationAddress) return;

    const choice = await this.pickers.selectLocation(undefined, event);
    if (choice) {
      this.form.changeEvent({ locationAddress: cleanVenue(choice.venue) });
    }
  }

  protected async selectComp(): Promise<void> {
    const competitionId = await this.pickers.selectCompetition(
      this.competitions() ?? [],
      this.form.eventContactLabels()[0],
    );
    // Only undefined means that nothing was chosen. Other empty values are taken over as the new
    // competition.
    if (competitionId !== undefined) {
      this.form.changeEvent({ competitionId });
    }
  }

  protected limitManagers(isOn: boolean): void {
    const isAlreadyOn = !!this.form.event()?.responseOptions?.limitManagers;
    // A control that reports the value the event already has must not create an edit, because
    // hasChanges would then see unsaved changes that nobody made.
    if (isOn !== isAlreadyOn) {
      this.form.changeEvent({ responseOptions: { limitManagers: isOn } });
    }
  }

  protected setText(field: 'kit' | 'notes', text: string): void {
    this.typedTexts.update((typed) => ({ ...typed, [field]: text }));
    // The event gets the text as markup, while typedTexts keeps the raw text for the input. Both
    // must be updated together, because the input prefers the typed text.
    this.form.changeEvent({ [field]: notesAsMarkup(text) });
  }

  protected async settings(): Promise<void> {
    const event = this.form.event();
    if (!event) return;

    const changedEvent = await this.pickers.advancedSettings(event);
    if (changedEvent) {
      // The settings screen hands back a whole event. Comparing it with the version that was
      // passed in determines which edits are added here.
      this.form.changeEvent(changedSettings(event, changedEvent));
    }
  }

  protected async getImage(): Promise<void> {
    const hasImage = !!this.image();
    const title = this.language.text('events.editEvent.' + (hasImage ? 'editImage' : 'addPhoto'));
    // Upload the image only when the event is saved, because everybody would see it at once.
    const result = await this.cropper.chooseAndCropPicture(undefined, {
      id: 0,
      title,
      width: IMAGE_WIDTH,
      height: IMAGE_HEIGHT,
      whose: 'editNewEvent',
      canRemove: hasImage,
    });
    if (result === 'removeImage') {
      // Clears both fields, because image prefers imageData: a newly cropped picture would
      // otherwise stay visible after its removal.
      this.form.changeEvent({ imageUrl: '', imageData: undefined });
    } else if (result?.imageData) {
      // The cropper's result has no prefix. With it, the text is a data URL that can be shown like
      // any other image address.
      this.form.changeEvent({ imageData: `data:image/png;base64,${result.imageData}` });
    }
  }

  protected async editPlatformData(): Promise<void> {
    const platformData = this.form.event()?.platformData ?? {};
    const field = { value: platformData.fixtureId, placeholder: 'events.editEvent.platform.fixtureId' };
    const fixtureId = await this.alerts.prompt(
      'events.editEvent.platform.edit',
      undefined,
      field,
      'events.editEvent.platform.update',
    );
    if (fixtureId !== undefined) {
      // Keeps the other platform data, such as the time of the last check, and replaces only the
      // id. An empty id is taken over too, while undefined changes nothing.
      this.form.changeEvent({ platformData: { ...platformData, fixtureId } });
    }
  }

  /**
   * Counts the names of the edited fields and ignores their values, so a cleared time or a removed
   * picture is also an unsaved change.
   */
  protected readonly hasChanges = () => Object.keys(this.form.edits()).length > 0;

  protected override confirmDiscard(): Promise<boolean> {
    return this.alerts.confirm(
      'events.editEvent.unsavedChanges',
      'events.editEvent.areYouSure',
      'events.newEvent.multipleFixtures.yes',
      'events.newEvent.multipleFixtures.no',
    );
  }

  /** Loads what the form needs. If it was opened to send reminders, sends them. */
  private prepareForm(event: EventFixture): void {
    // The form says how many invitees haven’t opened the app yet. The server doesn’t push who has joined.
    void this.addressBook.wsSyncAddressBook(true);
    if (event.eventType === 'Training' && !event.contactLabelIds.length) {
      void this.form.loadOnlyTeam();
    }
    this.form.moveTimesToEventDay(event);
    if (event.stripeProductIds?.length) {
      void this.eventProducts.initProducts(false, event.stripeProductIds);
    }
    void this.keyboard.showAccessoryBar(true);
    // Reminders are sent without waiting for the person, so the form doesn't start keeping a draft
    // in that case.
    if (this.sendReminders()) {
      const reminders = { sendPrompts: true, onlyNonResponders: true };
      setTimeout(() => void this.doSave(reminders), REMINDER_DELAY_MS);
    } else {
      this.draft.keepChanges();
    }
  }

  private showChangesByOthers(previousVersion: EventFixture | undefined, event: EventFixture): void {
    if (!isExistingEvent(event)) {
      this.closeAfterDeletion();
      return;
    }
    // The first version that arrives is the one the form opens with, so there is nothing to
    // compare it with.
    if (!previousVersion) return;

    // Adapts the edits to every newer version after the first, even during the person's own save.
    // Only the message about changed fields is left out then.
    this.form.edits.update((edits) => editsForNewerVersion(edits, previousVersion, event));
    if (this.isSavingOrDeleting()) return;

    const changedFields = changedVisibleFields(previousVersion, event).map((name) =>
      this.language.text(`events.editEvent.field.${name}`),
    );
    if (changedFields.length) {
      // The set names each field once. If 'Kit' is listed and then 'Kit' and 'Notes' change, the
      // list becomes 'Kit', 'Notes'.
      this.fieldsChangedByOthers.update((earlierFields) => [
        ...new Set([...earlierFields, ...changedFields]),
      ]);
    }
  }

  private closeAfterDeletion(): void {
    // When the person deletes the event here, the form closes without a message. The message is
    // for someone whose open event disappears.
    const isOwnDeletion = this.changeEventState.running();
    if (!isOwnDeletion) {
      void this.toasts.presentToast('events.editEvent.goneMeanwhile');
    }
    void this.close();
  }

  /** Whether the person is saving or deleting the event. Changes that arrive at this moment are their own. */
  private isSavingOrDeleting(): boolean {
    return this.save.running() || this.saveAndNotify.running() || this.changeEventState.running();
  }

  /** Whether the event has all required fields. Otherwise, shows the first missing one. */
  private checkRequiredFields(event: EventFixture): boolean {
    const missingField = firstMissingField(
      event,
      this.form.originalEvent() ?? event,
      this.places.requiresPayment(),
    );
    this.form.missingField.set(missingField);
    if (!missingField) return true;

    // A missing price has a message for each type of event, such as
    // 'events.editEvent.missing.Training'. Other fields have one message each.
    const reason = missingField === 'price' ? event.eventType : missingField;
    void this.toasts.presentToast(`events.editEvent.missing.${reason}`);
    // The missing field may be outside the visible part of the form.
    const scrollToField = () => this.host.querySelector('.missing')?.scrollIntoView({ block: 'center' });
    // The field gets its mark only when the new missingField has been drawn, so searching for it
    // at once could find nothing. The injector is passed because this runs outside the
    // constructor, where Angular has no injection context.
    afterNextRender(scrollToField, { injector: this.injector });
    return false;
  }

  /** Whether there is no connection. Then the form says that the changes aren't saved. */
  private async failsOffline(): Promise<boolean> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) {
      this.hasSaveFailed.set(true);
    }
    return offline;
  }

  private async doSave({ sendPrompts, onlyNonResponders = false }: NotificationOptions): Promise<void> {
    const event = this.form.event();
    if (!event) return;

    // A text that was typed before notifications were switched off isn't sent along.
    const notificationText = sendPrompts ? this.notificationText().trim() : '';
    const result = await this.changes.save(
      event,
      Object.keys(this.form.edits()),
      { sendPrompts, onlyNonResponders, notificationText },
      (datesWithoutEvent) => this.keepDatesWithoutEvent(event, datesWithoutEvent),
    );
    // This answer means that the person has to look at the settings first. The form stays open
    // with its edits, and the save doesn't count as failed.
    if (result === 'settings') {
      await this.settings();
      return;
    }
    const isSaved = result;
    this.hasSaveFailed.set(!isSaved);
    if (isSaved) {
      await this.close();
    }
  }

  /** After only some events of a series were created, keeps the dates of the others in the form. */
  private keepDatesWithoutEvent(event: EventFixture, dates: number[]): void {
    const [firstDate] = dates;
    if (firstDate) {
      // If a series had three dates and only the first event was created, the form moves to the
      // second date and keeps the last two. Saving again then covers just those.
      const edits = editsForNewDay(this.form.event() ?? event, firstDate, this.dates);
      this.form.changeEvent({ ...edits, dates });
    } else if (!this.isSavingOrDeleting()) {
      // All events were created after all.
      void this.close();
    }
  }

  private async updateAll(event: EventFixture, otherEvents: EventFixture[]): Promise<void> {
    // Set only on the first attempt. If some events fail and the person tries again, the
    // comparison still starts from the event as it was before any of the series was changed.
    this.form.eventBeforeSeriesChange ??= this.form.originalEvent();
    const areAllSaved = await this.changes.saveForSeveralEvents(
      event,
      this.form.edits(),
      otherEvents,
      this.form.eventBeforeSeriesChange,
    );
    // If an event couldn't be saved, the form stays open and keeps the edits for another attempt.
    if (areAllSaved) {
      await this.close();
    }
  }

  private async cancelEvent(): Promise<void> {
    const event = this.form.event();
    if (!event) return;

    const reason = await this.cancellation.askCancellationReason(event.eventType);
    // Undefined means that the person has changed their mind. An empty reason still cancels the
    // event.
    if (reason === undefined) return;

    const isCancelled = await this.cancellation.cancelWithRetries(event, reason);
    if (!isCancelled) return;

    void this.toasts.presentToast(`events.editEvent.${event.eventType}Cancelled`);
    // The cancellation is already done at this point, so a failure to save the other edits doesn't
    // undo it. The form then stays open with them.
    const areChangesSaved = await this.saveOtherChanges();
    if (areChangesSaved) {
      await this.close();
    }
    // Runs whether or not the other changes were saved, because the payments concern the
    // cancellation alone.
    await this.fees.showPaymentsAfterCancellation(event);
  }

  /** Saves the other changes after a cancellation, without another notification. */
  private async saveOtherChanges(): Promise<boolean> {
    // Reads the event again, because the cancellation may have brought a newer version since
    // cancelEvent started.
    const event = this.form.event();
    // With nothing left to save, this counts as success, so that the form closes.
    if (!event || !this.form.eventChanges()) return true;
    if (!this.checkRequiredFields(event)) return false;
    return this.saveWithoutNotification(event);
  }

  private async unCancelEvent(): Promise<void> {
    const event = this.form.event();
    if (!event) return;

    // Without edits, the required fields aren't checked, so an older event that lacks one can
    // still be restored.
    const canSave = !this.form.eventChanges() || this.checkRequiredFields(event);
    if (!canSave) return;

    const asksWithDay = event.eventType !== 'Fixture';
    const isSure = await this.changes.askToRestore(event, asksWithDay);
    if (isSure) {
      await this.restoreAndClose(event);
    }
  }

  private async restoreAndClose(event: EventFixture): Promise<void> {
    // One loader covers both the saving and the restoring. If either fails, the form stays open
    // without the success message.
    const isRestored = await this.loader.withLoader(() => this.saveAndRestore(event));
    if (!isRestored) return;

    void this.toasts.presentToast(`events.editEvent.${event.eventType}Restored`);
    await this.close();
  }

  /** Saves the changes first, such as a new day, because the notification says when the event takes place. */
  private async saveAndRestore(event: EventFixture): Promise<boolean> {
    const isSaved = await this.saveWithoutNotification(event);
    // An event whose changes weren't saved must stay cancelled, because people would otherwise be
    // told the old day.
    if (!isSaved) return false;
    return this.changes.reinstate(event);
  }

  private async saveWithoutNotification(event: EventFixture): Promise<boolean> {
    // Passes the whole event together with the names of the edited fields, so that the save can
    // tell which of them the person changed.
    const isSaved = await this.changes.saveWithoutNotification(event, Object.keys(this.form.edits()));
    this.hasSaveFailed.set(!isSaved);
    return isSaved;
  }

  private async deleteEvent(): Promise<void> {
    // Without this check, the event would be deleted much later, when the network is back.
    const { offline } = await this.offlineCheck.checkNow();
    // Reads the event after the connection check, so a version that arrived during the wait is the
    // one to be deleted.
    const event = this.form.event();
    if (offline || !event) return;

    this.deleting.set(true);
    try {
      const isDeleted = await this.changes.confirmAndDelete(event);
      if (isDeleted) {
        await this.close();
      }
    } finally {
      // Also runs when the person declines or the deletion throws. Otherwise the form would go on
      // showing that it is busy.
      this.deleting.set(false);
    }
  }
}
