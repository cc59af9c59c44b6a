import { Injectable } from '@angular/core';

/** Under which label the next new one shall stand; -1 for none in particular. */
@Injectable({ providedIn: 'root' })
export class EditTeamsService {
  selectedContactLabel = -1;
}
