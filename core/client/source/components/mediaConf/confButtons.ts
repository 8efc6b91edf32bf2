/**
 * What a text conference shows of media conferences: the menu entries that start one, and the bar of the running one.
 * Everything else is loaded on first use.
 */
import { html, nothing } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovMediaSession } from "../../../modules/ovtools/media/mediaSession.ts";
import { lazyLoad } from "../../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { dialogActions, strips } from "../../service/contributionPoints.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { MediaStatus } from "../../service/ovDialogsList/records.ts";
import { icon } from "../../ui/elements.ts";
import { text } from "../../ui/texts.ts";

/**
 * Returns the kind of a conference, one of `mediaConf`. If the server doesn't name a kind, it is a voice conference.
 */
export function kindOf({ Type, State }: Partial<MediaStatus>): number {
  const { VOICE, VIDEO, WEBINAR } = ovConst.mediaConf;
  const kind = Type ?? State;
  return kind === VIDEO || kind === WEBINAR ? kind : VOICE;
}

/** ID of the conference that the user is in or joins, or 0. */
let current = 0;

export function showConference(uid: number): void {
  current = uid;
  strips.changed();
}

export function addMediaConferences(root: RootScope): void {
  const withConferences = lazyLoad(async () => (await import("./index.ts")).createConferences(root));
  const { RS } = CMD;
  const { VOICE, VIDEO, WEBINAR } = ovConst.mediaConf;
  const kinds = [
    { kind: VOICE, icon: "headphones", right: RS.QAllowCreateVoiceConf, label: () => text("mediaConf.voice") },
    { kind: VIDEO, icon: "video-camera", right: RS.QAllowCreateVideoConf, label: () => text("mediaConf.video") },
    { kind: WEBINAR, icon: "television", right: RS.QAllowCreateWebinar, label: () => text("conf.webinar") },
  ];
  for (const { kind, ...entry } of kinds) {
    dialogActions.add({
      ...entry,
      id: `startMediaConf${kind}`,
      group: "conference",
      order: kind,
      fits: ({ isConference, media }) => isConference && !media,
      run: ({ number }) => withConferences((unit) => void unit.start(number, kind)),
    });
  }

  const button = (id: string, label: string, right: number, run: () => void, theme = "small") =>
    ovService.checkRights(right)
      ? html`<vaadin-button id=${id} theme=${theme} @click=${run}>
          ${label}
        </vaadin-button>`
      : nothing;
  strips.add({
    id: "mediaConfBar",
    group: "above",
    order: 1,
    fits: ({ media }) => media !== undefined,
    draw({ number, media = { UID: number, State: 0 } }) {
      const about = kinds.find(({ kind }) => kind === kindOf(media));
      const isFree = !ovMediaSession.current();
      const isMine = media.Invoker !== undefined && ovService.IM(media.Invoker);
      return html`${about && icon(about.icon)}
        <b class="ov-cut">${about?.label()}</b>
        <span class="ov-space"></span>
        ${
          current === number
            ? button("leaveMediaConf", text("mediaConf.leave"), RS.QAllowLeaveMediaConf, () =>
                withConferences((unit) => unit.leave()),
              )
            : nothing
        }
        ${
          current !== number && isFree
            ? button(
                "joinMediaConf",
                text("mediaConf.join"),
                RS.QAllowEnterMediaConf,
                () => withConferences((unit) => void unit.join(number)),
                "small primary",
              )
            : nothing
        }
        ${
          isMine
            ? button(
                "closeMediaConf",
                text("close"),
                RS.QAllowCloseMediaConf,
                () => withConferences((unit) => unit.close(number)),
                "small error",
              )
            : nothing
        }`;
    },
  });
  ovMediaSession.onChange(() => strips.changed());
}
