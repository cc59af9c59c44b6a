import { Component } from '@angular/core';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { TranslatePipe } from '@ngx-translate/core';
import { MediaLibraryComponent } from '../components/media-library.component';

@Component({
  selector: 'app-club-media',
  imports: [IonContent, IonHeader, MediaLibraryComponent, StandardHeaderComponent, TranslatePipe],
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
