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
  protected readonly initials = computed(() => getClubInitials(this.club().title));
}

function getClubInitials(clubName: string): string {
  const beginsWithLetterOrDigit = /^[\p{L}\p{N}]/u;
  const beginsWithSmallLetter = /^\p{Ll}/u;
  const words = clubName.split(/\s+/).filter((word) => beginsWithLetterOrDigit.test(word));
  // Leave out small words between names, such as "y" and "de".
  const capitalisedWords = words.filter((word) => !beginsWithSmallLetter.test(word));
  const nameWords = capitalisedWords.length ? capitalisedWords : words;

  const [firstWord = ''] = nameWords;
  if (nameWords.length === 1) {
    // Use two letters for a name with a single word, because an "O" alone looks like a score.
    return [...firstWord].slice(0, 2).join('').toLocaleUpperCase();
  }
  const firstLetters = nameWords.map((word) => [...word][0]);
  return firstLetters.slice(0, 3).join('');
}
