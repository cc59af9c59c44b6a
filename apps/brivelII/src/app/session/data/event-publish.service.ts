import { Injectable } from '@angular/core';

/** Whether an automated browser shows this page to take a picture of it. Then nothing is synced or asked. */
@Injectable({ providedIn: 'root' })
export class EventPublishService {
  showPuppet(): boolean {
    return navigator.webdriver || /pr=true|pr%3Ftrue|ss=true/.test(location.search);
  }

  isOnPuppet(): boolean {
    const { search } = location;
    const asked = search.includes('pr=true') && !search.includes('localhost:8100');
    return navigator.webdriver || asked || /pr%3Ftrue|ss=true/.test(search);
  }
}
