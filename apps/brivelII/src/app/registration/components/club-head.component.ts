import { afterRenderEffect, Component, ElementRef, inject, input } from '@angular/core';
import { BrandingService } from '@app/platform/data/branding.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import type { FoundClub } from '@common/wire/sign-up';
import { TranslatePipe } from '@ngx-translate/core';

/** The club that a newcomer is about to join. Its page wears the club's colours, also for a member of another one. */
@Component({
  selector: 'app-club-head',
  imports: [ClubCrestComponent, TranslatePipe],
  template: `
    <app-club-crest [club]="club()" />
    <div>
      <h1>{{ club().title }}</h1>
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
    p {
      font: var(--text-small);
    }
  `,
  host: { class: 'band' },
})
export class ClubHeadComponent {
  readonly club = input.required<Pick<FoundClub, 'title' | 'branding' | 'groupIcon'>>();

  constructor() {
    const branding = inject(BrandingService);
    const { nativeElement: host } = inject<ElementRef<HTMLElement>>(ElementRef);
    afterRenderEffect(() => {
      const page = host.closest<HTMLElement>('.ion-page');
      page?.classList.add('club');
      if (page) branding.updateTheme(this.club().branding, page);
    });
  }
}
