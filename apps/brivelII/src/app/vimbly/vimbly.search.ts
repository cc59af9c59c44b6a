/*
 * Supplies the search entries for making graphics and for the media library, as plain data without
 * any logic. An entry pairs its title and icon with a destination, which is either a `tool` name
 * or an app path under `opens`. The phrases in `words` mix English and Spanish, so that people can
 * search in either language.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * Commas separate the phrases, while line breaks and indents are simply part of the string. A line
 * therefore needs its final comma before another follows: without it, "flyer for open day" and
 * "template for posts" would run together. `satisfies` checks the entries but keeps their exact
 * types.
 */
export default [
  {
    name: 'graphics',
    title: 'clubTools.tools.vimbly',
    text: 'clubTools.about.vimbly',
    icon: 'images-outline',
    tool: 'vimbly',
    words: `
      walk-on video, song for walk-on,
      vídeo de entrada,
      starting eleven for insta,
      picture for social media, instagram post, make a poster, line-up picture, lineup graphic,
      share the result, facebook, flyer, video of the match, instagram, social media, facebook post,
      match poster, make a picture, picture with the line-up, reel, story, post the result,
      publicación para instagram, cartel, imagen con la alineación, compartir el resultado,
      redes sociales, folleto, cartel del partido, hacer una imagen, historia, vídeo para redes,
      post the score on insta, poster for the match, matchday picture, birthday card,
      team photo for instagram, banner for facebook, thumbnail, foto del equipo para instagram,
      cartel para el torneo, publicar el resultado en redes,
      poster, flyer for open day,
      template for posts
    `,
  },
  {
    name: 'media',
    title: 'mediaLibrary.menu',
    icon: 'image-outline',
    opens: { appPath: '/app/media' },
    words: `
      picture library, team photos, album, upload photos, gallery, find a photo, pictures of the club,
      stored photos, all photos, video library,
      biblioteca de fotos, fotos del equipo, álbum, subir fotos, galería, todas las fotos,
      fotos guardadas,
      where are the old photos, pictures of last year, videos of the games,
      photos of the team for the website, dónde están las fotos viejas, vídeos de los partidos,
      photos, videos, upload video, match video, pictures, fotos, vídeos, subir vídeo, vídeo del partido
    `,
  },
] satisfies SearchEntry[];
