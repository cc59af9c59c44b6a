/*
 * Lists what the search can find in the newsfeed area, as plain data. Each entry pairs an icon and
 * a target with the phrases, in English and Spanish, that people might type for it. A target is
 * either a path in the app or the name of a function to call. The entries marked `isHelp` have no
 * title and all lead to the dashboard, whatever their subject.
 */
import type { SearchEntry } from '@app/area-search';
import { canPostNews } from '@common/rights';

/**
 * Commas separate the phrases in `words`, and line ends don't: "download" and "photos" in
 * `seePhotos` are one phrase across two lines. A missing comma at the end of a line would
 * therefore join two phrases. The same phrase may stand in several entries, as "fotos del torneo"
 * does in `newPost` and `seePhotos`. `satisfies` checks the entries against `SearchEntry` but
 * keeps their own narrower type for importers. The entry `reportPost` shares its name with a modal
 * in `newsfeed.screens.ts`, yet it opens a path and not that modal.
 */
export default [
  {
    name: 'notifications',
    title: 'tabs.notifications',
    icon: 'notifications-outline',
    opens: { appPath: '/app/notifications' },
    words: `
      alerts, bell, what did I miss, unread notifications, what’s new for me, notification list,
      something happened,
      avisos, notificaciones, campana, alertas, qué hay de nuevo, novedades para mí
    `,
  },
  {
    name: 'newPost',
    title: 'home.newPost.heading',
    icon: 'create-outline',
    opens: { funcName: 'newPost' },
    // The only entry with a condition, because it leads straight to writing a post. The right
    // depends on the person, their labels and the club together, so the same person can have the
    // entry in one club and lack it in another.
    isAvailable: ({ user, labels, club }) => canPostNews(user, labels, club),
    words: `
      post photos, upload pictures, share photos of the tournament, publish news,
      put photos where parents find them, announce something, write on the newsfeed, photos,
      album, tournament pictures, put photos online, share an album, say thank you to everybody,
      post something, inform the club, show pictures to the parents,
      subir fotos, publicar fotos, compartir fotos del torneo, publicar una noticia, poner fotos, álbum,
      fotos, fotos del torneo, publicar algo, enseñar fotos a los padres,
      thank the helpers, congratulate the team, say well done, tell people we won, share good news,
      dar las gracias, felicitar al equipo, contar que hemos ganado,
      post, news, new post, share photos, write about the new coach, announce, publicar, noticia, noticias,
      compartir fotos, presentar al entrenador nuevo,
      we are champions, somos campeones
    `,
  },
  {
    name: 'seePhotos',
    icon: 'images-outline',
    opens: { appPath: '/app/dashboard' },
    isHelp: true,
    words: `
      pictures for the grandparents,
      photos from Saturday,
      fotos del sábado, guardar la foto,
      did anyone take pictures, video of the game,
      pictures of my child playing,
      ver fotos de mi hijo,
      album, gallery, team picture, video of the goal, who has photos, order prints,
      álbum, galería, vídeo del gol, quién tiene fotos,
      photos of my child are missing, can’t find the pictures,
      faltan las fotos, no encuentro las fotos,
      see the photos, pictures from the tournament, photos of the match, where are the photos, download
      photos, save a picture, team photo,
      ver las fotos, fotos del torneo, fotos del partido, dónde están las fotos, descargar fotos,
      guardar una foto, foto del equipo
    `,
  },
  {
    name: 'reportPost',
    icon: 'flag-outline',
    opens: { appPath: '/app/dashboard' },
    isHelp: true,
    words: `
      somebody took a video of my daughter, somebody filmed my child,
      han grabado a mi hijo,
      rude comment under a post, a photo of my son I don’t like,
      someone posted my kid, take that picture down,
      bad picture of me, embarrassing photo of me, somebody posted a photo of me, remove a picture of
      me, delete my post, delete my comment,
      han subido una foto mía, foto mía que no me gusta, borrar mi comentario, borrar lo que publiqué,
      take down a photo of my kid, quitar la foto de mi hija,
      report a post, delete a post, remove a photo of my child, take down a picture, offensive comment,
      inappropriate post, photo without permission, my child’s photo is in the app,
      denunciar una publicación, borrar una publicación, quitar una foto de mi hijo,
      comentario ofensivo, foto sin permiso
    `,
  },
  {
    name: 'editPost',
    icon: 'create-outline',
    opens: { appPath: '/app/dashboard' },
    isHelp: true,
    words: `
      edit my post, change a post, correct a post, typo in my post, schedule a post, publish later,
      post tomorrow morning,
      editar mi publicación, corregir una publicación, error en mi publicación, programar una publicación,
      publicar más tarde,
      publicar la semana que viene, palabra mal en la publicación
    `,
  },
] satisfies SearchEntry[];
