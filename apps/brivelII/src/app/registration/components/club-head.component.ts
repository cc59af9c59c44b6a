/*
 * Shows one `club` input in three ways: as the crest, as the heading, and through the directive on
 * the crest element. The heading changes its font by the length of the title: 24 characters keep
 * the normal one, and 25 get that of `.long`.
 */
import { Component, input } from '@angular/core';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import type { FoundClub } from '@common/wire/sign-up';
import { TranslatePipe } from '@ngx-translate/core';
import { WearsClubDirective } from './wears-club.directive';

/** The name and crest of the club that somebody is about to join. It also applies the club's colours to the page. */
@Component({
  selector: 'app-club-head',
  imports: [ClubCrestComponent, TranslatePipe, WearsClubDirective],
  template: `
    <app-club-crest [club]="club()" [appWearsClub]="club()" />
    <div>
      <h1 [class.long]="club().title.length > 24">{{ club().title }}</h1>
      <p>{{ 'registration.poweredBy' | translate }} <strong>Brivel</strong></p>
    </div>
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-4);
    }
    app-club-crest {
      flex: none;
      inline-size: 76px;
      block-size: 86px;
    }
    h1 {
      font: var(--kit-score);
      text-wrap: balance;
      overflow-wrap: anywhere;
    }
    .long {
      font: var(--kit-page);
    }
    p {
      font: var(--text-small);
    }
  `,
  host: { class: 'band' },
})
export class ClubHeadComponent {
  /**
   * Required, because the template reads the title without a fallback. The narrow type lets a
   * parent pass an object with just these three fields.
   */
  readonly club = input.required<Pick<FoundClub, 'title' | 'branding' | 'groupIcon'>>();
}
