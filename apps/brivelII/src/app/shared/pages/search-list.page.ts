import { Component, computed, input, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { searchWordsOf } from '../data/search-text';
import { ModalScreen } from '../modal.service';

/** Lets people search a long list and choose an entry. */
@Component({
  selector: 'app-search-list',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="title() | translate" />
    <ion-content>
      <ion-searchbar
        [placeholder]="'shared.search' | translate"
        (ionInput)="searchText.set($event.detail.value ?? '')"
      />
      <ion-list>
        @for (entry of matchingEntries(); track entry.value) {
          <ion-item
            button
            [detail]="false"
            [attr.aria-current]="entry.value === selectedValue() || null"
            (click)="close(entry.value)"
          >
            <ion-label>{{ entry.name }}</ion-label>
          </ion-item>
        } @empty {
          <ion-item
            ><ion-label>{{ 'shared.nothingFound' | translate }}</ion-label></ion-item
          >
        }
      </ion-list>
    </ion-content>
  `,
})
export class SearchListPage extends ModalScreen<string> {
  readonly title = input.required<string>();
  readonly entries = input.required<{ value: string; name: string }[]>();
  readonly selectedValue = input('');

  protected readonly searchText = signal('');
  protected readonly matchingEntries = computed(() => {
    const typedWords = searchWordsOf(this.searchText());
    return this.entries().filter(({ name }) => {
      const searchableName = searchWordsOf(name).join(' ');
      return typedWords.every((word) => searchableName.includes(word));
    });
  });
}
