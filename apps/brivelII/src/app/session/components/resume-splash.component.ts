/*
 * Shows a club's logo and name from an observable passed as an input. The latest record feeds the
 * computed logo address and title that the template reads. The spinner only appears while there is
 * no observable, so the logo's place stays empty until the record arrives.
 */
import { Component, computed, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { toMediaUrl } from '@app/platform/data/urls';
import type { ClubRecord } from '@common/wire/session';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { type Observable, of, switchMap } from 'rxjs';

/** Covers the screen while the app loads all data again. */
@Component({
  selector: 'app-resume-splash',
  imports: [IonSpinner],
  template: `
    <div class="logo">
      @if (!club()) {
        <ion-spinner name="dots" />
      } @else if (logo(); as logo) {
        <img [src]="logo" alt="" />
      }
    </div>
    @if (title(); as title) {
      <h1>{{ title }}</h1>
    }
  `,
  styleUrl: './resume-splash.component.css',
})
export class ResumeSplashComponent {
  readonly club = input<Observable<ClubRecord>>();

  /**
   * If the input changes, switchMap leaves the previous club's observable, and without a club the
   * record becomes undefined again.
   */
  private readonly record = toSignal(
    toObservable(this.club).pipe(switchMap((club) => club ?? of(undefined))),
  );
  private readonly branding = computed(() => this.record()?.branding);

  protected readonly logo = computed(() => {
    const { logo, showLogo } = this.branding() ?? {};
    // Only an explicit false hides the logo, so a missing showLogo still shows it.
    return logo && showLogo !== false ? toMediaUrl(logo) : '';
  });
  protected readonly title = computed(() => {
    const branding = this.branding();
    const isVisible = !!branding && !branding.clubNameNotVisible;
    return isVisible ? this.record()?.title : '';
  });
}
