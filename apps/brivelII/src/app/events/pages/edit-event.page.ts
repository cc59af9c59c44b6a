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
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { KeyboardService } from '@app/platform/data/keyboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService, noClub } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { RightsService } from '@app/session/data/rights.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { CropperService } from '@app/shared/data/images/cropper.service';
import { currencySymbol } from '@app/shared/data/texts';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import {
  canDeleteEvent,
  hasStarted,
  isCancelled,
  isExistingEvent,
  isUpcoming,
  isVisibleToInvitees,
} from '@common/events';
import { isDeepEqual } from '@common/merge-changes';
import { ProductType } from '@common/product-type';
import { withHomeOrAway } from '@common/scores';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture, HomeFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { of, switchMap } from 'rxjs';
import { EventRowComponent } from '../components/event-row.component';
import { EventTimeComponent } from '../components/event-time.component';
import { ScoreHolderComponent } from '../components/score-holder.component';
import { CompetitionsService } from '../data/competitions.service';
import { EventChangesService } from '../data/event-changes.service';
import {
  changedSettings,
  changedVisibleFields,
  editsForNewDay,
  editsForNewerVersion,
  editsForNewStart,
  type EventEdits,
  type EventTime,
  firstMissingField,
  includeNewMembers,
  lacksOpponent,
  type MissingField,
  parseTimeOnDay,
  suggestedTime,
  withEdits,
  withoutRevertedEdits,
} from '../data/event-edits';
import { EventFeesService } from '../data/event-fees.service';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import { withMissingOptions } from '../data/event-options';
import { EventPickersService } from '../data/event-pickers.service';
import { EventProductsService } from '../data/event-products.service';
import { EventRightsService } from '../data/event-rights.service';
import { withReminderDurations } from '../data/lead-times';
import { resultOf } from '../data/match-result';
import { notesAsMarkup, notesAsText } from '../data/note-text';
import { countUnreachable } from '../data/unheard';
import { cleanVenue } from '../data/venue-fields';
import { numberPicker } from '../events.screens';

/** The number of places that is suggested when the person limits them. */
const DEFAULT_SPACES = 20;
const IMAGE_WIDTH = 600;
const IMAGE_HEIGHT = 300;
const FOCUS_DELAY_MS = 150;
const REMINDER_DELAY_MS = 500;

/** The form for a new or existing event. While it is open, it takes over what other managers change. */
@Component({
  selector: 'app-edit-event',
  imports: [
    ionic,
    ModalHeadComponent,
    DateTimePipe,
    EventCardComponent,
    EventRowComponent,
    EventTimeComponent,
    ScoreHolderComponent,
    TranslatePipe,
  ],
  templateUrl: './edit-event.page.html',
  styleUrl: './edit-event.page.css',
})
export class EditEventComponent extends FormScreen<void> {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly injector = inject(Injector);
  private readonly events = inject(EventFixtureService);
  protected readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly fees = inject(EventFeesService);
  private readonly eventProducts = inject(EventProductsService);
  private readonly pickers = inject(EventPickersService);
  private readonly changes = inject(EventChangesService);
  private readonly rights = inject(RightsService).rights;
  protected readonly eventRights = inject(EventRightsService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly generalUtils = inject(GeneralUtilsService);
  private readonly cropper = inject(CropperService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);
  private readonly modals = inject(ModalService);
  private readonly onDevice = inject(PlatformService).isNative;
  private readonly keyboard = inject(KeyboardService);
  private readonly offlineCheck = inject(OfflineCheckService);
  protected readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });

  protected readonly currencySign = computed(() => currencySymbol(this.club().currency || 'gbp'));

  readonly eventFixtureId = input.required<number>();
  readonly externalEvent = input<EventFixture>();
  readonly duplicate = input<boolean>();
  /** Whether to save at once and remind the people who haven't answered. */
  readonly sendReminders = input<boolean>();
  readonly sendPrompts = input<boolean>();

  private readonly storedEvent = toSignal(
    toObservable(this.eventFixtureId).pipe(
      switchMap((id) => (id > 0 ? this.events.getEvent(id, true) : of(undefined))),
    ),
  );
  /**
   * The person's team in a list, if there is only one for which they can create trainings. Otherwise the list is empty.
   */
  private readonly onlyTeam = signal<ContactLabel[]>([]);
  /** The event without the changes in this form. */
  private readonly originalEvent = computed(() => {
    const event = this.externalEvent() ?? (this.storedEvent() || undefined);
    if (!event) return undefined;

    const [onlyTeam] = event.contactLabelIds.length ? [] : this.onlyTeam();
    const eventWithTeam = onlyTeam ? { ...event, contactLabelIds: [onlyTeam.contactLabelId] } : event;
    return withReminderDurations(
      withMissingOptions(eventWithTeam, this.eventRights.currentUser(), this.club()),
    );
  });
  private readonly edits = signal<EventEdits>({});
  protected readonly event = computed(() => {
    const originalEvent = this.originalEvent();
    return originalEvent && withEdits(originalEvent, this.edits());
  });
  protected readonly isNew = computed(() => this.eventFixtureId() <= 0);
  protected readonly isMatch = computed(() => this.event()?.eventType === 'Fixture');
  protected readonly eventChanges = computed(
    () => !!this.duplicate() || Object.keys(this.edits()).length > 0,
  );
  protected readonly isCancelled = computed(() => {
    const event = this.event();
    return !!event && isCancelled(event);
  });
  /** Whether the event is over, so that nobody has to be notified of changes. */
  protected readonly isOver = computed(() => {
    const event = this.event();
    return !!event && !isUpcoming(event, this.dates.now());
  });
  /** Whether to show the result, which only a match that has begun can have. */
  protected readonly showScoreHolder = computed(() => {
    const event = this.event();
    const hasBegun = !!event && hasStarted(event, this.dates.now());
    return !this.isNew() && this.isMatch() && hasBegun && !this.isCancelled();
  });

  protected readonly eventContactLabels = computed(() => {
    const eventLabelIds = this.event()?.contactLabelIds ?? [];
    const allLabels = this.eventRights.allLabels() ?? [];
    return eventLabelIds.flatMap((id) => allLabels.find(({ contactLabelId }) => contactLabelId === id) ?? []);
  });
  protected readonly teamsSentence = computed(() => {
    const event = this.event();
    const isForAll =
      event?.eventType === 'Social' &&
      this.generalUtils.isForWholeClub(event, this.eventRights.allLabels() ?? []);
    if (isForAll) return this.language.text('event.everyone');
    return this.generalUtils.getTeamsSentence(this.eventContactLabels(), 'Training');
  });
  private readonly allCompetitions = toSignal(inject(CompetitionsService).watchCompetitions);
  protected readonly competitions = computed(() => {
    const teamId = this.eventContactLabels()[0]?.contactLabelId;
    return this.allCompetitions()?.filter(({ competitionLabels }) =>
      competitionLabels?.some(({ contactLabelId }) => contactLabelId === teamId),
    );
  });
  protected readonly productsSentence = computed(() => {
    const event = this.event();
    return event?.stripeProductIds?.length ? this.eventProducts.calcProductSentence(event) : '';
  });
  /** The toggles that the person has switched. They stay on even before the person has entered a price or a number. */
  private readonly toggleChoices = signal<{ payment?: boolean; spaces?: boolean }>({});
  protected readonly requiresPayment = computed(() => {
    const { spacesAvailable = 0, stripeProductIds } = this.event() ?? {};
    return this.toggleChoices().payment ?? (spacesAvailable > 0 || !!stripeProductIds?.length);
  });
  protected readonly limitedSpaces = computed(
    () => this.toggleChoices().spaces ?? (this.event()?.responseOptions?.spaces ?? 0) > 0,
  );
  /**
   * Whether the person would still manage the event if it limited its managers. Otherwise they couldn't undo that
   * setting.
   */
  protected readonly wouldStayManager = computed(() => {
    const event = this.event();
    if (!event || this.isNew()) return true;

    const responseOptions = { ...event.responseOptions, limitManagers: true };
    return this.eventRights.canManage({ ...event, responseOptions });
  });
  /**
   * The texts exactly as they were typed. The event's own texts have no space at the end, which people type before the
   * next word.
   */
  private readonly typedTexts = signal<{ kit?: string; notes?: string }>({});
  protected readonly decodedKit = computed(() => this.typedTexts().kit ?? notesAsText(this.event()?.kit));
  protected readonly decodedNotes = computed(
    () => this.typedTexts().notes ?? notesAsText(this.event()?.notes),
  );
  protected readonly image = computed(() => {
    const { imageData, imageUrl } = this.event() ?? {};
    return imageData ?? (imageUrl && imageUrl !== '-1' ? toMediaUrl(imageUrl) : '');
  });

  /** The names of the fields that other people have changed since the form was opened. */
  protected readonly fieldsChangedByOthers = signal<string[]>([]);
  protected readonly sides: HomeFixture[] = ['Home', 'Away'];
  protected readonly missingField = signal<MissingField | undefined>(undefined);
  protected readonly showNotificationTextHolder = signal(false);
  private readonly notificationQuestion = viewChild<ElementRef<HTMLElement>>('lastQuestion');
  protected readonly notify = linkedSignal(() => this.sendPrompts() ?? true);
  protected readonly notificationText = signal('');
  /** Whether people are notified of the event for the first time. */
  protected readonly isFirstNotification = computed(() => {
    if (this.isNew()) return true;
    const event = this.originalEvent();
    return !!event && !isVisibleToInvitees(event, event.eventUsersData?.data ?? []);
  });
  /** The invited people whom a notification can't reach, because they have never opened the app. */
  protected readonly unreachableInvitees = computed(() => {
    const event = this.event();
    const members = this.eventRights.members();
    if (!this.showNotificationTextHolder() || !event || !members) {
      return { count: 0, isAll: false, isNobody: false };
    }
    const { userAccountId } = this.eventRights.currentUser();
    const invitees = countUnreachable(event, members, this.eventRights.allLabels() ?? [], userAccountId);
    // Only a new event can have nobody to notify. An existing one may have invited people who aren't loaded yet.
    return { ...invitees, isNobody: invitees.isNobody && this.isNew() };
  });
  protected readonly canDelete = computed(() => {
    const { userAccountId } = this.eventRights.currentUser();
    const { clubAdmin } = this.rights();
    const event = this.event();
    return !!event && canDeleteEvent(event, { userAccountId, clubAdmin }, this.club());
  });

  /** The reason that the person gave in the previous attempt to cancel the event. */
  private cancellationReason = '';
  /**
   * The event before the whole series was changed. If saving the series is interrupted, the next attempt needs this for
   * the remaining events.
   */
  private eventBeforeSeriesChange?: EventFixture;

  /** Whether the last attempt to save has failed. */
  protected readonly hasSaveFailed = signal(false);
  protected readonly save = new Task(async () => {
    const event = this.event();
    if (!event || !this.checkRequiredFields(event)) return;
    if (await this.failsOffline()) return;

    // A new day for a cancelled event usually means that it takes place after all.
    const hasNewDay = this.isCancelled() && 'startDate' in this.edits() && !this.isOver();
    if (hasNewDay && (await this.changes.askToRestore(event, true))) {
      await this.restoreAndClose(event);
      return;
    }

    const needsNoNotification = this.isOver() || this.isCancelled() || event.publishOptions?.draftEvent;
    const otherEvents = await this.changes.chooseOtherEvents(
      event,
      this.edits(),
      undefined,
      this.eventBeforeSeriesChange,
    );
    if (!otherEvents) return;

    if (otherEvents.length) {
      await this.updateAll(event, otherEvents);
    } else if (needsNoNotification) {
      await this.doSave(false);
    } else {
      this.showNotificationTextHolder.set(true);
    }
  });

  protected readonly saveAndNotify = new Task(async () => {
    if (await this.failsOffline()) return;
    await this.doSave(this.notify());
  });
  protected readonly changeEventState = new Task((action: 'cancelEvent' | 'unCancelEvent' | 'deleteEvent') =>
    this[action](),
  );
  /** Whether the server is being asked what was paid for the event, before it can be deleted. */
  protected readonly deleting = signal(false);

  constructor() {
    super();
    let lastVersion: EventFixture | undefined;
    effect(() => {
      const storedEvent = this.storedEvent();
      if (!storedEvent) return;

      const previousVersion = lastVersion;
      lastVersion = storedEvent;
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
    const prepareOnce = effect(() => {
      const event = this.originalEvent();
      if (!event) return;
      prepareOnce.destroy();
      untracked(() => this.prepareForm(event));
    });
  }

  protected changeEvent(changes: EventEdits): void {
    this.missingField.set(undefined);
    this.edits.update((previousEdits) => {
      const edits = { ...previousEdits, ...changes };
      if (changes.responseOptions) {
        edits.responseOptions = { ...previousEdits.responseOptions, ...changes.responseOptions };
      }
      if (changes.publishOptions) {
        edits.publishOptions = { ...previousEdits.publishOptions, ...changes.publishOptions };
      }
      const storedEvent = this.isNew() || this.eventBeforeSeriesChange ? undefined : this.originalEvent();
      return storedEvent ? withoutRevertedEdits(storedEvent, edits) : edits;
    });
  }

  protected updateOpponent(opponent: string): void {
    const originalEvent = this.originalEvent();
    const titleWithoutOpponent = originalEvent && lacksOpponent(originalEvent) ? originalEvent.title : '';
    this.changeEvent({ opponent, title: opponent ? `vs ${opponent}` : titleWithoutOpponent });
  }

  /** Takes over only the fields of the result that have changed, because other people may be changing the rest. */
  protected scoreChange(changedEvent: EventFixture): void {
    const currentEvent = this.event();
    const changedFields = Object.entries(resultOf(changedEvent)).filter(([name, value]) => {
      const currentValue = currentEvent?.[name as keyof EventFixture];
      return !isDeepEqual(value, currentValue);
    });
    this.changeEvent(Object.fromEntries(changedFields));
  }

  /**
   * Whether a home match is at an away venue, or an away match at a home venue. This is easily overlooked when a league
   * swaps home and away.
   */
  protected readonly isVenueOfOtherSide = computed(() => {
    const { homeFixture, locationAddress } = this.event() ?? {};
    const sides = [homeFixture, locationAddress?.homeFixture];
    return this.isMatch() && sides.includes('Home') && sides.includes('Away');
  });

  protected toggleHomeAway(homeFixture: HomeFixture): void {
    const event = this.event();
    const changes = event ? withHomeOrAway(event, homeFixture) : { homeFixture };
    this.changeEvent(changes);
  }

  protected addTime(field: EventTime): void {
    const event = this.event();
    if (!event) return;

    const time = suggestedTime(event, field, this.dates);
    const quietly = true;
    const correctedEvent = this.eventUtils.fixTimes({ ...event, [field]: time }, quietly);
    this.changeEvent({ [field]: correctedEvent[field] });
  }

  protected updateTime(field: EventTime, text: string): void {
    const event = this.event();
    if (!event) return;

    const time = parseTimeOnDay(event.startDate, text, this.dates);
    if (time === undefined) return;

    if (field === 'matchTime') {
      this.changeEvent(editsForNewStart(event, time, this.dates));
    } else {
      this.changeEvent({ [field]: time });
    }
  }

  protected clearTime(field: EventTime): void {
    this.changeEvent({ [field]: -1 });
  }

  protected async selectDates(): Promise<void> {
    const event = this.event();
    if (!event) return;

    const canSelectSeveral = this.isNew() && event.eventType === 'Training';
    const isSuggestedDate = !this.edits().dates;
    const chosen = await this.pickers.selectDates(
      canSelectSeveral ? (event.dates ?? [event.startDate]) : event.startDate,
      canSelectSeveral,
      isSuggestedDate,
    );
    const firstDate = chosen?.dates?.[0] ?? chosen?.date;
    if (firstDate === undefined) return;

    const edits = editsForNewDay(event, firstDate, this.dates);
    if (canSelectSeveral) {
      edits.dates = chosen?.dates;
    }
    this.changeEvent(edits);
  }

  protected async selectTeamsGroups(): Promise<void> {
    const event = this.event();
    if (!event) return;

    const { eventType, contactLabelIds } = event;
    const canSelectSeveral = true;
    const chosenLabels = await this.teamChooser.chooseTeam(
      this.eventRights.currentUser(),
      'event',
      { eventType, contactLabelIds },
      canSelectSeveral,
    );
    if (!chosenLabels) return;

    const chosenIds = chosenLabels.map(({ contactLabelId }) => contactLabelId);
    const isSocial = eventType === 'Social';
    this.changeEvent({
      contactLabelIds: isSocial
        ? includeNewMembers(chosenIds, contactLabelIds, this.eventRights.allLabels() ?? [])
        : chosenIds,
    });
  }

  protected async selectLocation(): Promise<void> {
    const event = this.event();
    if (!event || event.locationAddress) return;

    const choice = await this.pickers.selectLocation(undefined, event);
    if (choice) {
      this.changeEvent({ locationAddress: cleanVenue(choice.venue) });
    }
  }

  protected async selectComp(): Promise<void> {
    const competitionId = await this.pickers.selectCompetition(
      this.competitions() ?? [],
      this.eventContactLabels()[0],
    );
    if (competitionId !== undefined) {
      this.changeEvent({ competitionId });
    }
  }

  protected async selectProduct(): Promise<void> {
    const event = this.event();
    if (!event) return;

    const productType = this.isMatch() ? ProductType.MatchFee : ProductType.Ticket;
    const choice = await this.eventProducts.openChooseProduct(productType, event);
    if (choice) {
      this.setProducts(choice.stripeProductIds);
    }
  }

  /** Sets what the event sells. If it sells nothing any more, nobody has to pay in advance. */
  protected setProducts(stripeProductIds: number[]): void {
    if (this.isMatch()) {
      this.changeEvent({ stripeProductIds });
    } else {
      this.changeEvent({ stripeProductIds, requiresPrepayment: stripeProductIds.length > 0 });
    }
  }

  protected setRequiresPayment(isOn: boolean): void {
    if (isOn === this.requiresPayment()) return;

    // Keep the number of places, whether they cost something or not.
    const { spacesAvailable = 0, responseOptions } = this.event() ?? {};
    const spaces = spacesAvailable || responseOptions?.spaces || 0;
    const paidSpaces = isOn ? spaces : 0;
    const freeSpaces = isOn ? 0 : spaces;
    this.toggleChoices.set({ payment: isOn, spaces: freeSpaces > 0 });
    this.changeEvent({ spacesAvailable: paidSpaces, responseOptions: { spaces: freeSpaces } });
  }

  protected setLimitedSpaces(isOn: boolean): void {
    if (isOn === this.limitedSpaces()) return;
    this.toggleChoices.update((choices) => ({ ...choices, spaces: isOn }));
    this.changeEvent({ responseOptions: { spaces: isOn ? DEFAULT_SPACES : 0 } });
  }

  protected limitManagers(isOn: boolean): void {
    const isAlreadyOn = !!this.event()?.responseOptions?.limitManagers;
    if (isOn !== isAlreadyOn) {
      this.changeEvent({ responseOptions: { limitManagers: isOn } });
    }
  }

  /** In the app on a phone, an existing number is changed with a wheel. A new number is typed. */
  protected async showPickerOnMobile(
    tap: Event,
    currentNumber: number | undefined,
    field: 'spacesAvailable' | 'limitedSpaces',
  ): Promise<void> {
    if (!this.onDevice || !currentNumber) return;

    tap.preventDefault();
    tap.stopPropagation();
    const chosenNumber = await this.modals.open(numberPicker, { value: currentNumber }, bottomSheet);
    if (chosenNumber === undefined || chosenNumber === currentNumber) return;

    if (field === 'spacesAvailable') {
      this.changeEvent({ spacesAvailable: chosenNumber });
    } else {
      this.changeEvent({ responseOptions: { spaces: chosenNumber } });
    }
  }

  protected parseCount(text: string | number | null | undefined): number {
    const wholeNumber = Math.trunc(Number(text) || 0);
    return Math.max(0, wholeNumber);
  }

  protected setText(field: 'kit' | 'notes', text: string): void {
    this.typedTexts.update((typed) => ({ ...typed, [field]: text }));
    this.changeEvent({ [field]: notesAsMarkup(text) });
  }

  protected async settings(): Promise<void> {
    const event = this.event();
    if (!event) return;

    const changedEvent = await this.pickers.advancedSettings(event);
    if (changedEvent) {
      this.changeEvent(changedSettings(event, changedEvent));
    }
  }

  protected async getImage(): Promise<void> {
    const hasImage = !!this.image();
    const title = this.language.text('events.editEvent.' + (hasImage ? 'editImage' : 'addPhoto'));
    const defaultOptions = [false, false, undefined, undefined, undefined] as const;
    // Upload the image only when the event is saved, because everybody would see it at once.
    const result = await this.cropper.getImage(
      undefined,
      0,
      title,
      IMAGE_WIDTH,
      IMAGE_HEIGHT,
      'editNewEvent',
      ...defaultOptions,
      hasImage,
    );
    if (result === 'removeImage') {
      this.changeEvent({ imageUrl: '', imageData: undefined });
    } else if (result?.imageData) {
      this.changeEvent({ imageData: `data:image/png;base64,${result.imageData}` });
    }
  }

  protected async editPlatformData(): Promise<void> {
    const platformData = this.event()?.platformData ?? {};
    const field = { value: platformData.fixtureId, placeholder: 'events.editEvent.platform.fixtureId' };
    const fixtureId = await this.alerts.prompt(
      'events.editEvent.platform.edit',
      undefined,
      field,
      'events.editEvent.platform.update',
    );
    if (fixtureId !== undefined) {
      this.changeEvent({ platformData: { ...platformData, fixtureId } });
    }
  }

  protected readonly hasChanges = () => Object.keys(this.edits()).length > 0;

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
    if (event.eventType === 'Training' && !event.contactLabelIds.length) {
      void this.findOnlyTeam();
    }
    this.moveTimesToEventDay(event);
    if (event.stripeProductIds?.length) {
      void this.eventProducts.initProducts(false, event.stripeProductIds);
    }
    void this.keyboard.showAccessoryBar(true);
    if (this.sendReminders()) {
      const onlyNonResponders = true;
      setTimeout(() => void this.doSave(true, onlyNonResponders), REMINDER_DELAY_MS);
    }
  }

  private async findOnlyTeam(): Promise<void> {
    const onlyTeam = await this.teamChooser.findOnlyTeam(this.eventRights.currentUser(), 'Training');
    if (onlyTeam) {
      this.onlyTeam.set([onlyTeam]);
    }
  }

  /** Corrects an event whose times are on another day than the event. */
  private moveTimesToEventDay(event: EventFixture): void {
    const { startDate, ...correctedTimes } = editsForNewDay(event, event.startDate, this.dates);
    if (!Object.keys(correctedTimes).length) return;

    const { matchTime, meetTime, endDate } = event;
    this.changeEvent({ startDate, matchTime, meetTime, endDate, ...correctedTimes });
  }

  private showChangesByOthers(previousVersion: EventFixture | undefined, event: EventFixture): void {
    if (!isExistingEvent(event)) {
      this.closeAfterDeletion();
      return;
    }
    if (!previousVersion) return;

    this.edits.update((edits) => editsForNewerVersion(edits, previousVersion, event));
    if (this.isSavingOrDeleting()) return;

    const changedFields = changedVisibleFields(previousVersion, event).map((name) =>
      this.language.text(`events.editEvent.field.${name}`),
    );
    if (changedFields.length) {
      this.fieldsChangedByOthers.update((earlierFields) => [
        ...new Set([...earlierFields, ...changedFields]),
      ]);
    }
  }

  private closeAfterDeletion(): void {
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
    const missingField = firstMissingField(event, this.originalEvent() ?? event, this.requiresPayment());
    this.missingField.set(missingField);
    if (!missingField) return true;

    const reason = missingField === 'price' ? event.eventType : missingField;
    void this.toasts.presentToast(`events.editEvent.missing.${reason}`);
    // The missing field may be outside the visible part of the form.
    const scrollToField = () => this.host.querySelector('.missing')?.scrollIntoView({ block: 'center' });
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

  private async doSave(sendPrompts: boolean, onlyNonResponders = false): Promise<void> {
    const event = this.event();
    if (!event) return;

    const notificationText = sendPrompts ? this.notificationText().trim() : '';
    const result = await this.changes.save(
      event,
      Object.keys(this.edits()),
      { sendPrompts, onlyNonResponders, notificationText },
      (datesWithoutEvent) => this.keepDatesWithoutEvent(event, datesWithoutEvent),
    );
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
      const edits = editsForNewDay(this.event() ?? event, firstDate, this.dates);
      this.changeEvent({ ...edits, dates });
    } else if (!this.isSavingOrDeleting()) {
      // All events were created after all.
      void this.close();
    }
  }

  private async updateAll(event: EventFixture, otherEvents: EventFixture[]): Promise<void> {
    this.eventBeforeSeriesChange ??= this.originalEvent();
    const areAllSaved = await this.changes.updateSeveral(
      event,
      this.edits(),
      otherEvents,
      this.eventBeforeSeriesChange,
    );
    if (areAllSaved) {
      await this.close();
    }
  }

  private async cancelEvent(): Promise<void> {
    const event = this.event();
    if (!event) return;

    const reason = await this.askCancellationReason(event.eventType);
    if (reason === undefined) return;

    const isCancelled = await this.cancelWithRetries(event, reason);
    if (!isCancelled) return;

    void this.toasts.presentToast(`events.editEvent.${event.eventType}Cancelled`);
    const areChangesSaved = await this.saveOtherChanges();
    if (areChangesSaved) {
      await this.close();
    }
    await this.fees.showPaymentsAfterCancellation(event);
  }

  /**
   * Repeats the cancellation until it succeeds or the person gives up, because they would otherwise believe that the
   * event is cancelled.
   */
  private async cancelWithRetries(event: EventFixture, reason: string): Promise<boolean> {
    const isCancelled = await this.tryToCancel(event, reason);
    if (isCancelled) return true;

    const triesAgain = await this.alerts.confirm(
      `events.editEvent.${event.eventType}NotCancelled`,
      'events.editEvent.nobodyKnows',
      'Try again',
      'Back',
    );
    return triesAgain ? this.cancelWithRetries(event, reason) : false;
  }

  /** Saves the other changes after a cancellation, without another notification. */
  private async saveOtherChanges(): Promise<boolean> {
    const event = this.event();
    if (!event || !this.eventChanges()) return true;
    if (!this.checkRequiredFields(event)) return false;
    return this.saveWithoutNotification(event);
  }

  private async tryToCancel(event: EventFixture, reason: string): Promise<boolean> {
    const { offline } = await this.offlineCheck.checkNow({ showsNotice: false });
    if (offline) return false;

    const result = await this.loader.withLoader(() => this.changes.cancelWithReason(event, reason));
    return !!result;
  }

  /** Whether invited people can see the event. If it is a draft, they aren't notified of its cancellation. */
  private isVisibleToInvitees(): boolean {
    const event = this.event();
    return !!event && isVisibleToInvitees(event, event.eventUsersData?.data ?? []);
  }

  /** Asks for the reason of a cancellation. Returns undefined if the person goes back. */
  private async askCancellationReason(eventType: EventFixture['eventType']): Promise<string | undefined> {
    const notifiesInvitees = !this.isOver() && this.isVisibleToInvitees();
    const reason = await this.alerts.prompt(
      `events.editEvent.cancel${eventType}`,
      notifiesInvitees ? 'events.editEvent.cancelTells' : '',
      {
        type: 'textarea',
        placeholder: 'events.editEvent.cancelReason',
        value: this.cancellationReason,
        attributes: { maxlength: 75, rows: 3 },
      },
      'events.editEvent.confirm',
      { cancelText: 'Back', backdropDismiss: false },
    );
    if (reason !== undefined) {
      this.cancellationReason = reason;
    }
    return reason;
  }

  private async unCancelEvent(): Promise<void> {
    const event = this.event();
    if (!event) return;

    const canSave = !this.eventChanges() || this.checkRequiredFields(event);
    if (!canSave) return;

    const asksWithDay = event.eventType !== 'Fixture';
    const isSure = await this.changes.askToRestore(event, asksWithDay);
    if (isSure) {
      await this.restoreAndClose(event);
    }
  }

  private async restoreAndClose(event: EventFixture): Promise<void> {
    const isRestored = await this.loader.withLoader(() => this.saveAndRestore(event));
    if (!isRestored) return;

    void this.toasts.presentToast(`events.editEvent.${event.eventType}Restored`);
    await this.close();
  }

  /** Saves the changes first, such as a new day, because the notification says when the event takes place. */
  private async saveAndRestore(event: EventFixture): Promise<boolean> {
    const isSaved = await this.saveWithoutNotification(event);
    if (!isSaved) return false;
    return this.changes.reinstate(event);
  }

  private async saveWithoutNotification(event: EventFixture): Promise<boolean> {
    const isSaved = await this.changes.saveWithoutNotification(event, Object.keys(this.edits()));
    this.hasSaveFailed.set(!isSaved);
    return isSaved;
  }

  private async deleteEvent(): Promise<void> {
    // Without this check, the event would be deleted much later, when the network is back.
    const { offline } = await this.offlineCheck.checkNow();
    const event = this.event();
    if (offline || !event) return;

    this.deleting.set(true);
    try {
      const isDeleted = await this.changes.confirmAndDelete(event);
      if (isDeleted) {
        await this.close();
      }
    } finally {
      this.deleting.set(false);
    }
  }
}
