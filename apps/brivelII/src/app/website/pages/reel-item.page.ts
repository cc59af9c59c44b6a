/*
 * Copies a featured item into editable signals and turns them back into a WebsiteFeature when the
 * person confirms. The state of the item decides the rules: a live item keeps its start time and
 * suggests its stored expiry, a permanent one ("default") has no expiry, and others start with a
 * suggested period. Confirming and removing both end in saveAndClose, which saves through
 * PromoteService and closes with the saved item. Declining is left to a separate dialog.
 */
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { featureStateOf } from '@common/site-features';
import { DAY_MS } from '@common/time';
import type { WebsiteFeature } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { FeatureAskerService } from '../data/feature-asker.service';
import { featuresWithStatus } from '../data/featured';
import { PromoteService } from '../data/promote.service';
import { denyFeature } from '../website.screens';

/**
 * Used to write the day into the field and to read it back in expiresAt, so both directions must
 * keep the same format.
 */
const DAY_FORMAT = 'yyyy-MM-dd';
/**
 * Marks a time that isn't set: the expiry of a permanent item, and the denial time of a confirmed
 * one.
 */
const NEVER = -1;
const DEFAULT_DURATION_MS = 14 * DAY_MS;

/** Edits and saves a featured item: its text, and how long it is shown. */
@Component({
  selector: 'app-reel-item',
  imports: [ionic, ModalHeadComponent, ContactRowComponent, TranslatePipe],
  templateUrl: './reel-item.page.html',
  styles: `
    .until {
      display: grid;
      grid-template-columns: 3fr 2fr;
      gap: var(--space-3);
    }
    .message {
      white-space: pre-line;
      overflow-wrap: anywhere;
    }
    ion-toolbar div {
      display: flex;
      gap: var(--space-2);
    }
    ion-toolbar ion-button {
      flex: 1;
    }
  `,
})
export class ReelItemComponent extends FormScreen<WebsiteFeature> {
  private readonly account = inject(UserAccountService);
  private readonly askers = inject(FeatureAskerService);
  private readonly dates = inject(DateTimeService);
  private readonly modals = inject(ModalService);
  private readonly promotes = inject(PromoteService);

  readonly reel = input.required<WebsiteFeature>();

  protected readonly featureState = computed(() => featureStateOf(this.reel()));
  /**
   * Stored items have ids from 1. ReelsPage creates its new items with the id -1.
   */
  protected readonly isNew = computed(() => this.reel().websiteFeatureId < 1);
  /**
   * If the input changes, switchMap drops the lookup for the previous item, so a slow answer can't
   * show the wrong member.
   */
  protected readonly requester = toSignal(
    toObservable(this.reel).pipe(switchMap((reel) => this.askers.findRequester(reel))),
  );
  /**
   * The linked signals can be edited freely, but start again from the item whenever the reel input
   * changes.
   */
  protected readonly title = linkedSignal(() => this.reel().title);
  protected readonly subtext = linkedSignal(() => this.reel().subtext ?? '');
  protected readonly cta = linkedSignal(() => this.reel().cta ?? '');
  /** The last day on which the item is shown, in the club's time zone. */
  protected readonly expiryDay = linkedSignal(() => {
    // For an item that isn't live, the suggestion is 14 days from now: opened on 1 June, the form
    // shows 15 June.
    const expiry = this.featureState() === 'live' ? this.reel().expiry : Date.now() + DEFAULT_DURATION_MS;
    return this.dates.toFormat(expiry, DAY_FORMAT);
  });
  /**
   * With 23:59 as the suggested time, the item is still shown on its last day.
   */
  protected readonly expiryTime = linkedSignal(() =>
    this.featureState() === 'live' ? this.dates.toFormat(this.reel().expiry, 'HH:mm') : '23:59',
  );
  protected readonly today = this.dates.toFormat(Date.now(), DAY_FORMAT);
  protected readonly makeActiveImmediately = signal(false);
  protected readonly hasChanges = signal(false);
  private readonly expiresAt = computed(() => {
    const isPermanent = this.featureState() === 'default';
    if (isPermanent) return NEVER;
    // Joins the two fields before parsing, such as "2030-06-15 23:59". Input that can't be parsed
    // gives 0, which lies in the past and so blocks saving.
    const expiry = this.dates.fromFormat(`${this.expiryDay()} ${this.expiryTime()}`, `${DAY_FORMAT} HH:mm`);
    return expiry.isValid ? expiry.toMillis() : 0;
  });
  /**
   * An empty day doesn't count as expired here. canSave rejects it with its own check.
   */
  protected readonly isExpired = computed(() => !!this.expiryDay() && this.expiresAt() < Date.now());
  protected readonly canSave = computed(() => {
    const hasTitle = !!this.title().trim();
    // Permanent items are tested separately, because their expiry of -1 is less than the current
    // time and would otherwise count as expired.
    const isPermanent = this.featureState() === 'default';
    const hasFutureExpiry = !!this.expiryDay() && !this.isExpired();
    return hasTitle && (isPermanent || hasFutureExpiry);
  });

  protected readonly confirmRequest = new Task(async () => {
    const reel = this.reel();
    const activated = await this.getStartTime();
    // The spread comes first, so that the edited values replace the stored ones and all other
    // fields are kept. Setting denied to NEVER withdraws an earlier denial.
    const confirmedReel: WebsiteFeature = {
      ...reel,
      title: this.title().trim(),
      subtext: this.subtext().trim(),
      activated,
      denied: NEVER,
      expiry: this.expiresAt(),
    };
    // An item without a button text stays without the property, instead of getting an empty one.
    if (reel.cta) {
      confirmedReel.cta = this.cta().trim();
    }
    await this.saveAndClose(confirmedReel);
  });

  protected async declineRequest(): Promise<void> {
    const inputs = { reel: this.reel(), currentUser: this.account.getCurrentUser() };
    // If the dialog is cancelled, this screen stays open and the person can still confirm the
    // request.
    const isDeclined = await this.modals.open(denyFeature, inputs, { id: 'requested-item-decline' });
    if (isDeclined) {
      await this.close();
    }
  }

  /** Removes the item, which is listed as expired afterwards. */
  protected readonly removeItem = new Task(() => this.saveAndClose({ ...this.reel(), expiry: Date.now() }));

  /**
   * The time from which the item is shown. Items are sorted by this time. An item that is made active immediately comes
   * first, so its time is earlier than all others.
   */
  private async getStartTime(): Promise<number> {
    const isAlreadyLive = this.featureState() === 'live';
    // A live item keeps its time, so editing its text doesn't change its place.
    if (isAlreadyLive) return this.reel().activated;
    if (!this.makeActiveImmediately()) return Date.now();

    const allFeatures = await this.promotes.loadAllFeatures();
    const [firstLiveItem] = featuresWithStatus('live', allFeatures);
    // Takes the first live item as the earliest and goes one millisecond below it: if that one has
    // 1000, the new item gets 999. Without live items, the current time is enough.
    return firstLiveItem ? firstLiveItem.activated - 1 : Date.now();
  }

  private async saveAndClose(reel: WebsiteFeature): Promise<void> {
    const managerId = this.account.getCurrentUser().userAccountId;
    // A new permanent item can have the state "default" although nothing is stored yet, so the id
    // is checked as well.
    const isAlreadyShown = ['live', 'default'].includes(this.featureState()) && !this.isNew();
    // If the item is already on the home page, the server merges this change with other people's changes. Otherwise,
    // this person has just decided to show the item, and their version replaces the stored one.
    const previousVersion = isAlreadyShown ? this.reel() : undefined;
    // Whoever saves becomes the manager of the item, whatever the item contained before.
    const savedReel = await this.promotes.requestFeature({ ...reel, managerId }, previousVersion);
    await this.close(savedReel);
  }
}
