import { Component, computed, input, linkedSignal } from '@angular/core';
import { isStockImage } from '@common/branding';
import type { ClubRecord } from '@common/wire/session';
import { StoreImageComponent } from './store-image.component';

/** A club's logo, or its initials if it has no logo. Shows nothing if the club hides its logo. */
@Component({
  selector: 'app-club-crest',
  imports: [StoreImageComponent],
  template: `
    @if (isVisible()) {
      @if (logoPath(); as source) {
        <div
          [class]="shapeClass()"
          [class.noShapeBackground]="club().branding?.logoOnBackground === false"
          [class.pale]="club().branding?.isLogoPale"
          [style.--club-first]="club().branding?.bgColor"
        >
          <app-store-image
            [club]="club()"
            [liveSourceChanger]="source"
            [notAvatar]="true"
            (failed)="logoPath.set('')"
          />
        </div>
      } @else {
        <span class="club" [style.--club-first]="club().branding?.bgColor">{{ initials() }}</span>
      }
    }
  `,
  styleUrl: './club-crest.component.css',
  host: { class: 'crest' },
})
export class ClubCrestComponent {
  readonly club = input.required<Pick<ClubRecord, 'title'> & Partial<ClubRecord>>();

  protected readonly logoPath = linkedSignal(() => {
    const logo = this.club().branding?.logo ?? '';
    return isStockImage(logo) ? '' : logo;
  });
  protected readonly isVisible = computed(() => this.club().branding?.showLogo !== false);
  protected readonly shapeClass = computed(() => `${this.club().branding?.logoShape ?? 'own'}Shape`);
  protected readonly initials = computed(() => {
    const all = this.club()
      .title.split(/\s+/)
      .filter((word) => /^[\p{L}\p{N}]/u.test(word));
    // Leave out small words between names, such as "y" and "de".
    const names = all.filter((word) => !/^\p{Ll}/u.test(word));
    const words = names.length ? names : all;
    // Use two letters for a name with a single word, because an "O" alone looks like a score.
    if (words.length === 1) return [...(words[0] ?? '')].slice(0, 2).join('').toLocaleUpperCase();
    return words
      .slice(0, 3)
      .map((word) => [...word][0])
      .join('');
  });
}
