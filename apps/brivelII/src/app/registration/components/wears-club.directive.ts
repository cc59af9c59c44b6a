/*
 * Looks for the Ionic page around its host, and gives that element the club's class and theme.
 */
import { afterRenderEffect, Directive, ElementRef, inject, input } from '@angular/core';
import { BrandingService } from '@app/platform/data/branding.service';
import type { OpenClub } from '@common/wire/registration';

/** Applies a club's colours to the page, even if another club is currently open. */
@Directive({ selector: '[appWearsClub]' })
export class WearsClubDirective {
  readonly appWearsClub = input.required<Pick<OpenClub, 'branding'>>();

  constructor() {
    const branding = inject(BrandingService);
    const { nativeElement: host } = inject<ElementRef<HTMLElement>>(ElementRef);
    // The host has to be in the page before closest can find it. Reading the input in here applies
    // the theme again when the club changes.
    afterRenderEffect(() => {
      const page = host.closest<HTMLElement>('.ion-page');
      page?.classList.add('club');
      if (page) {
        branding.updateTheme(this.appWearsClub().branding, page);
      }
    });
  }
}
