import type { Injector } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { GeneralModalService } from '@app/shared/data/general-modal.service';
import { NavController } from '@ionic/angular/nav-controller';

/** Opens the club's documents. If the club hasn't activated them yet, a page explains what they are. */
export async function openDocuments(app: Injector): Promise<void> {
  const club = app.get(ClubService).getCurrentClub();
  if (club.clientSettings?.customise?.clubDocuments) {
    await app.get(NavController).navigateForward('/app/club/documents');
  } else {
    await app.get(GeneralModalService).explainClubDocs(club);
  }
}
