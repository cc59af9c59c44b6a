import { Component, computed, inject, input } from '@angular/core';
import { ClubFolderService } from '@app/shared/data/club-folder.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Shows which free drills the new club will get, if the person has followed a link with such an offer. */
@Component({
  selector: 'app-free-folder-card',
  imports: [TranslatePipe],
  template: `
    @if (pack(); as pack) {
      <div class="card">
        <img [src]="pack.imageSrc" alt="" />
        <span class="chip paid">{{ 'signUp.readyForYou' | translate }}</span>
        <h2>{{ pack.boastText | translate }}</h2>
        <p>{{ pack.masterClassText | translate }}</p>
      </div>
    }
  `,
  styleUrl: './promotion-card.css',
})
export class FreeFolderCardComponent {
  private readonly folders = inject(ClubFolderService);

  readonly freeFolderCode = input('');

  protected readonly pack = computed(() => {
    const freeFolderCode = this.freeFolderCode();
    return freeFolderCode ? this.folders.getFreeFolderInfo(freeFolderCode) : undefined;
  });
}
