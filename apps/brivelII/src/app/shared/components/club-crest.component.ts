import { Component, computed, input, linkedSignal } from '@angular/core';
import { mediaAddress } from '@app/platform/data/addresses';
import type { ClubRecord } from '@common/wire/session';

/** A club's logo as it is, or the club's initials while it has none. Nothing for a club that hides its logo. */
@Component({
  selector: 'app-club-crest',
  template: `
    @if (shown()) {
      @if (address(); as source) {
        <img [src]="source" [class]="shape()" alt="" (error)="address.set('')" />
      } @else {
        <span class="club" [style.--club-first]="club().branding?.bgColor">{{ initials() }}</span>
      }
    }
  `,
  styleUrl: './club-crest.component.css',
  host: { class: 'crest' },
})
export class ClubCrestComponent {
  readonly club = input.required<Pick<ClubRecord, 'title'> & Partial<Pick<ClubRecord, 'branding'>>>();

  protected readonly address = linkedSignal(() => {
    const logo = this.club().branding?.logo;
    return logo ? mediaAddress(logo) : '';
  });
  protected readonly shown = computed(
    () => this.club().branding?.showLogo !== false && !!(this.address() || this.initials()),
  );
  protected readonly shape = computed(() => `${this.club().branding?.logoShape ?? 'own'}Shape`);
  protected readonly initials = computed(() =>
    this.club()
      .title.split(/\s+/)
      .flatMap((word) => /^[\p{L}\p{N}]/u.exec(word)?.[0] ?? [])
      .slice(0, 3)
      .join(''),
  );
}
