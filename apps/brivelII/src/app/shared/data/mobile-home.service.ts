import { Injectable } from '@angular/core';
import { BehaviorSubject, type Observable } from 'rxjs';

/** Which slide of a phone's home is shown: 0 the dashboard, 1 the notifications. */
@Injectable({ providedIn: 'root' })
export class MobileHomeService {
  private readonly mobileSlides = new BehaviorSubject(0);

  getMobileSlides(): Observable<number> {
    return this.mobileSlides;
  }

  setMobileSlide(index: number): void {
    this.mobileSlides.next(index);
  }
}
