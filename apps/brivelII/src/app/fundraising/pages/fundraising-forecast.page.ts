/*
 * Turns a visitor's answers about their club into a fundraising forecast, and emails it on
 * request. Changes in the first form drive everything: an invalid form removes the result at once,
 * while a valid one is calculated after a pause in typing and then revealed in timed steps. The
 * calculation stores the totals together with the answers behind them, and the second form sends
 * exactly this pair. The pending timers are shared state, which must be cleared before a new
 * reveal, when the result is removed and when the page is destroyed.
 */
import { Component, computed, DestroyRef, type ElementRef, inject, signal, viewChild } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { FormControl, FormGroup, ReactiveFormsModule, type ValidatorFn, Validators } from '@angular/forms';
import { emailValidator } from '@app/shared/data/validators';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { IonContent } from '@ionic/angular/ion-content';
import { IonInput } from '@ionic/angular/ion-input';
import { TranslatePipe } from '@ngx-translate/core';
import { debounceTime } from 'rxjs';
import { FundraisingPictureComponent } from '../components/fundraising-picture.component';
import { calculateForecast, type ForecastAnswers, type ForecastTotals } from '../data/forecast';
import { ForecastService } from '../data/forecast.service';
import { formatWholePounds } from '../data/pounds';

/**
 * The highest number accepted, for members and for juniors alike: 5000 passes, 5001 doesn't.
 */
const MAX_MEMBERS = 5000;
/** The forecast is calculated when nothing has been typed for this time. */
const CALCULATION_DELAY_MS = 1000;
const SCROLL_DURATION_MS = 300;
/**
 * Creates a new control on each call, since controls hold state and can't be shared. With
 * `nonNullable`, the value is always a string, and a reset returns it to the empty text.
 */
const textControl = (...more: ValidatorFn[]) => new FormControl('', { nonNullable: true, validators: more });
/**
 * The pattern allows only digits with spaces around them, so `Number` can convert the text later:
 * ' 120 ' becomes 120, while '12.5' and '1e3' are refused. These validators all accept an empty
 * text, so a mandatory field also needs `Validators.required`.
 */
const memberCountValidators = [
  Validators.pattern(/^\s*\d+\s*$/),
  Validators.min(1),
  Validators.max(MAX_MEMBERS),
];

/** Shows visitors how much their club could raise, and emails them the complete forecast. */
@Component({
  selector: 'app-fundraising-forecast',
  imports: [ionic, FundraisingPictureComponent, ReactiveFormsModule, TranslatePipe],
  templateUrl: './fundraising-forecast.page.html',
  styleUrl: './fundraising-forecast.page.css',
})
export class FundraisingForecastPage {
  private readonly destroyRef = inject(DestroyRef);
  private readonly forecasts = inject(ForecastService);

  protected readonly initiative = Environment.fundraising.initiative;
  protected readonly notice = Environment.fundraising.notice;
  protected readonly sports = ['Cricket', 'Football', 'Hockey', 'Rugby', 'Other'];
  protected readonly scenes = ['rewards', 'lottery', 'story', 'next'] as const;

  protected readonly forecastForm = new FormGroup({
    noOfMembers: textControl(Validators.required, ...memberCountValidators),
    haveJuniors: new FormControl(false, { nonNullable: true }),
    noOfJuniors: textControl(),
    ownClubhouse: textControl(Validators.required),
    sport: textControl(Validators.required),
    otherSport: textControl(),
  });
  protected readonly downloadForm = new FormGroup({
    clubName: textControl(Validators.required),
    fullName: textControl(Validators.required),
    email: textControl(Validators.required, emailValidator),
  });

  private readonly totals = signal<ForecastTotals | undefined>(undefined);
  /** The answers that the current totals are based on. */
  private answers?: ForecastAnswers;
  protected readonly calculating = signal(false);
  protected readonly showDownload = signal(false);
  protected readonly thankYou = signal(false);
  /** The total as a text, or an empty text while the total is being calculated. */
  protected readonly total = computed(() => {
    const totals = this.totals();
    return totals && !this.calculating() ? formatWholePounds(totals.fundraisingTotal) : '';
  });
  /**
   * The steps of the current reveal that may still be pending, kept so that they can be cancelled.
   */
  private timers: ReturnType<typeof setTimeout>[] = [];

  /**
   * The page and its side column must exist when they are read. The three queries after them may
   * find nothing, so the code that uses them has to cope with undefined.
   */
  private readonly content = viewChild.required<IonContent>('content');
  private readonly side = viewChild.required<ElementRef<HTMLElement>>('side');
  private readonly result = viewChild<ElementRef<HTMLElement>>('result');
  private readonly download = viewChild<ElementRef<HTMLElement>>('download');
  private readonly otherSport = viewChild<IonInput>('other');

  constructor() {
    const { forecastForm } = this;
    const { haveJuniors, noOfJuniors, otherSport, sport } = forecastForm.controls;
    // The number of juniors is only mandatory while the box is ticked. Without removing the
    // validators, a hidden or half-filled field would keep the form invalid.
    haveJuniors.valueChanges.pipe(takeUntilDestroyed()).subscribe((hasJuniors) => {
      noOfJuniors.setValidators(hasJuniors ? [Validators.required, ...memberCountValidators] : []);
      // `setValidators` doesn't check the current value again. Without this call, the form would
      // keep its old validity until the field changes.
      noOfJuniors.updateValueAndValidity();
    });
    sport.valueChanges.pipe(takeUntilDestroyed()).subscribe((selectedSport) => {
      otherSport.setValidators(selectedSport === 'Other' ? Validators.required : null);
      otherSport.updateValueAndValidity();
    });
    // Works without delay, so that a result never stays visible next to answers that are no longer
    // valid.
    forecastForm.valueChanges.pipe(takeUntilDestroyed()).subscribe(() => {
      if (!forecastForm.valid) {
        this.removeResult();
      }
    });
    // Checks the validity when the pause is over, not when the key was pressed. If the form became
    // invalid in the meantime, nothing is calculated.
    forecastForm.valueChanges.pipe(debounceTime(CALCULATION_DELAY_MS), takeUntilDestroyed()).subscribe(() => {
      if (forecastForm.valid) {
        this.calculate();
      }
    });
    // Otherwise a timer could scroll or set signals after the page is gone.
    this.destroyRef.onDestroy(() => this.clearTimers());
  }

  private removeResult(): void {
    this.clearTimers();
    this.calculating.set(false);
    this.totals.set(undefined);
  }

  /**
   * Called when a sport is chosen, which is the last question. Marks what is still missing in the form, or moves to the
   * field for the name of another sport.
   */
  protected validatePart1(): void {
    const isOtherSport = this.forecastForm.value.sport === 'Other';
    if (isOtherSport) {
      // The field for its name appears first.
      setTimeout(() => void this.otherSport()?.setFocus(), 300);
    } else if (!this.forecastForm.valid) {
      this.forecastForm.markAllAsTouched();
    }
  }

  private calculate(): void {
    // Ignores a number of juniors that was typed before the box was unticked: with '40' in the
    // field and `haveJuniors` false, the forecast uses 0.
    const form = this.forecastForm.getRawValue();
    const answers: ForecastAnswers = {
      noOfMembers: Number(form.noOfMembers),
      noOfJuniors: form.haveJuniors ? Number(form.noOfJuniors) : 0,
      ownClubhouse: form.ownClubhouse === 'Yes',
      sport: form.sport,
    };
    // The calculation receives the option 'Other', but the email names the sport that was typed.
    // For 'Netball', `calculateForecast` gets 'Other' and `answers` keeps 'Netball'.
    const typedSport = form.sport === 'Other' ? form.otherSport : form.sport;
    this.answers = { ...answers, sport: typedSport };
    this.totals.set(calculateForecast(answers));
    this.revealResult();
  }

  /** The result is known at once, but appears after a moment, and the download after that. */
  private revealResult(): void {
    this.clearTimers();
    this.calculating.set(true);
    // These delays all start now, not one after the other. As the calculation itself waits for 1
    // second, the total appears about 3 seconds after the last change, and the scrolling starts
    // after about 5.
    this.timers = [
      setTimeout(() => this.calculating.set(false), 2000),
      setTimeout(() => this.showDownload.set(true), 3000),
      setTimeout(() => void this.scrollToResult(), 4000),
    ];
  }

  private clearTimers(): void {
    for (const timer of this.timers) {
      clearTimeout(timer);
    }
    this.timers = [];
  }

  /**
   * Scrolls to the result on a phone. On a wide screen, where the result is already visible, it scrolls to the
   * download.
   */
  private async scrollToResult(): Promise<void> {
    const side = this.side().nativeElement;
    // The stylesheet decides: the side column only scrolls by itself in the wide layout. A change
    // of its `overflow-y` also changes which branch runs here.
    const isWideScreen = getComputedStyle(side).overflowY === 'auto';
    if (isWideScreen) {
      const downloadTop = this.download()?.nativeElement.offsetTop ?? 0;
      side.scrollTo({ top: downloadTop, behavior: 'smooth' });
    } else {
      // The position is relative to the visible area, so it is also the distance to scroll: a
      // result 640 pixels down moves to the top edge. If there is no result, the distance is 0 and
      // nothing moves.
      const resultTop = this.result()?.nativeElement.getBoundingClientRect().top ?? 0;
      await this.content().scrollByPoint(0, resultTop, SCROLL_DURATION_MS);
    }
  }

  protected readonly submitDownload = new Task(async () => {
    const { answers } = this;
    const totals = this.totals();
    // Sends nothing if the result was removed in the meantime, or if a detail for the email is
    // missing or invalid.
    if (!totals || !answers || this.downloadForm.invalid) return;
    try {
      await this.forecasts.emailForecast(this.downloadForm.getRawValue(), answers, totals);
      this.thankYou.set(true);
      this.hasSendingFailed.set(false);
    } catch (error) {
      console.warn('The forecast was not sent', error);
      this.hasSendingFailed.set(true);
    }
  });
  /**
   * Stays true after a failure until a later attempt succeeds.
   */
  protected readonly hasSendingFailed = signal(false);
}
