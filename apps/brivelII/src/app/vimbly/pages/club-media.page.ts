import { Component } from '@angular/core';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { MediaLibraryComponent } from '../components/media-library.component';

@Component({
  selector: 'app-club-media',
  imports: [ionic, MediaLibraryComponent, StandardHeaderComponent, TranslatePipe],
  template: `
    <ion-header>
      <app-standard-header [title]="'mediaLibrary.title' | translate" [backButton]="true" />
    </ion-header>
    <ion-content [scrollY]="false"><app-media-library /></ion-content>
  `,
  // The pictures go on below the edge.
  styles: 'ion-content { --padding-bottom: 0; }',
})
export class ClubMediaPage {}
