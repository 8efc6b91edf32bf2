/** YOUTUBE_LINK: a video on the internet, with its picture inside the message. */
import { type Markup, markup } from "../../../source/ui/markup.ts";
import { type Drawer, numberedText } from "./drawing.ts";
import { safeAddress } from "./links.ts";
import { readYouTubeLink } from "./messageTypes.ts";

type VideoLink = NonNullable<ReturnType<typeof readYouTubeLink>>;

export const drawVideoLink: Drawer = ({ Msg }, { msgIdx }) => {
  const video = readYouTubeLink(Msg);
  if (!video) throw new Error("A video link without a body");
  const { Link, Thumbnail, ThumbnailWidth: width, ThumbnailHeight: height, URLHash } = video;
  const key = `${URLHash}${msgIdx}`;
  const room = width > 0 && height > 0 && markup` width="${width}" height="${height}"`;
  const image = markup`<img id="img_${key}" src="data:image/png;base64,${Thumbnail}"${room} alt="">`;
  const isPicture = /^[\w+/=]+$/.test(Thumbnail);
  const picture = isPicture && markup`<a id="link_${key}" class="ov-video"${link(Link)}>${image}</a>`;
  return { html: markup`${videoHead(video)}${picture}`, notifyText: numberedText(570), isBlock: true };
};

export function videoHead({ Title, Link }: VideoLink): Markup {
  const title = markup`<a${link(Link)}><b>YOUTUBE</b>: ${Title}</a>`;
  return markup`<div class="ov-video-head"><i class="fa fa-youtube-play"></i> ${title}</div>`;
}

function link(address: string): Markup | false {
  const href = address && safeAddress(address);
  return href ? markup` href="${href}" title="${href}" target="_blank"` : false;
}
