// Shows push messages, also while no page of the app is open. A tap on a message opens the app.

self.addEventListener('activate', (event) => {
  event.waitUntil(self.clients.claim());
});

self.addEventListener('push', (event) => {
  event.waitUntil(showMessage(event.data));
});

self.addEventListener('notificationclick', (event) => {
  event.notification.close();
  event.waitUntil(openApp(event.notification.data));
});

async function showMessage(message) {
  try {
    const { title, body, customData } = message.json().data;
    const icon = 'assets/gfx/push-icon.png';
    await self.registration.showNotification(title, { body, icon, data: JSON.parse(customData) });
  } catch (error) {
    console.warn('This push message can not be read', error);
  }
}

/** Shows an open window of the app, or opens a new one with the page that the message is about. */
async function openApp(messageData) {
  const path = pathOf(messageData?.ch);
  if (!path) return;

  const windows = await self.clients.matchAll({ type: 'window', includeUncontrolled: true });
  for (const appWindow of windows) {
    try {
      await appWindow.focus();
      return;
    } catch {
      // The browser doesn't allow it for this window, but maybe for the next one.
    }
  }
  await self.clients.openWindow(`${path}?fW=true`);
}

/**
 * The address of the page that a message is about, from its field `ch`. This does the same as `pushTarget()` in the app,
 * which this file can't import.
 */
function pathOf(ch) {
  const isText = typeof ch === 'string' && ch !== '';
  if (!isText || ch.includes('noti')) return undefined;

  // These messages aren't about a page. The person can open them from the list of notifications.
  const isWithoutPage = /^(contact|email|join|login|settings):/.test(ch);
  if (isWithoutPage) return '/app/notifications';

  const path = toPath(ch);
  // The text comes from outside, so it may only lead to a page of the app.
  const isAppPage = /^\/app\/(?!\/)[^\\\s]*$/.test(path);
  return isAppPage ? path : undefined;
}

function toPath(ch) {
  const id = ch.split(/[/:]/).at(-1);
  if (ch.startsWith('#chats/open/')) return `/app/chats/open/${id}`;
  if (ch.includes('calendar/events/')) return `/app/events/open/${id}`;
  if (ch.startsWith('connect:strivo:')) return `/app/club/team/${id}`;
  return ch.startsWith('#') ? `/app/${ch.slice(1)}` : ch;
}
