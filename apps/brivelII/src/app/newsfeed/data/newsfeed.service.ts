import { Injectable } from '@angular/core';
import { NewsfeedSync } from './newsfeed-sync';

export type { FeedView } from './newsfeed-sync';

/** The newsfeed of the current club, and what members do in it. */
@Injectable({ providedIn: 'root' })
export class NewsfeedService extends NewsfeedSync {}
