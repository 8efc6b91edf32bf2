import assert from "node:assert/strict";
import { test } from "node:test";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { OvStatistics } from "../../core/client/modules/ovtools/other/ovStatistics.ts";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";

const { root } = ovComponents;
const facts = { Client: "linux", Ver: "1", HardwareID: "hw", OS: "Linux", serverHWID: "srv" };
let stored: Record<string, unknown> = {};
const reports: unknown[][] = [];
Object.assign(root, {
  clientSysInfo: facts,
  SendCMDToServer: (command: unknown[]) => void reports.push(command),
  Storage: {
    statistics: {
      load: async () => stored,
      save: async (_server: string, _uin: number, counters: typeof stored) => {
        stored = { ...counters };
      },
    },
  },
});
root.$on("getSystemInfo", (_, [callback]) => callback?.(facts));

test("counts commands by what they do", async () => {
  const statistics = new OvStatistics(root);
  Object.assign(ovConst.UserInfo, { UIN: 7, ServerVer: "2026.6.1" });
  await statistics.loadStat("srv1", 7);
  const message = (MsgType: number) => JSON.stringify({ MsgType, Msg: "secret" });
  statistics.setValueByCMD(CMD.cs_private_msg, "sid", message(CMD.msgType.TEXT));
  statistics.setValueByCMD(CMD.cs_private_msg, "sid", message(CMD.msgType.IMAGE_NEW));
  statistics.setValueByCMD(CMD.cs_put_msg2txt_channel, "sid", message(CMD.msgType.TEXT));
  statistics.setValueByCMD(CMD.cs_put_msg2txt_channel, "sid", "no JSON");
  statistics.setValueByCMD(CMD.cs_get_uin_info, "sid", "7");
  statistics.setValueByCMD(CMD.cs_get_uin_info, "sid", 8);
  statistics.setValueByCMD(CMD.sc_media_call_accept, { Video: true });
  root.$broadcast("setStatValue", ["n_frcvd", 3]);
  root.$broadcast("setStatValue", ["unknown", 3]);
  await statistics.saveStat("srv1", 7);
  const counted = Object.entries(stored).filter(([name, value]) => name.startsWith("n_") && value);
  assert.deepEqual(Object.fromEntries(counted), {
    ...{ n_priv_msg: 1, n_msg_img: 1, n_conf_msg: 1, n_opr: 1, n_vpr: 1, n_video: 1, n_frcvd: 3 },
  });
  assert.equal("unknown" in stored, false);
  assert.equal(stored.cl_v, "2026.6.1");
});

test("sends a report seven days after the last", async (t) => {
  const now = new Date(2026, 4, 20, 12).getTime();
  t.mock.timers.enable({ apis: ["Date", "setTimeout"], now });
  for (const [last_update, due] of [
    ["2026-05-13 13:00:00", 0],
    ["2026-05-13 12:00:00", 1],
  ] as const) {
    stored = { last_update };
    await new OvStatistics(root).loadStat("srv1", 7);
    t.mock.timers.tick(30 * 60_000);
    assert.equal(reports.length, due, last_update);
    t.mock.timers.setTime(now);
  }
  assert.equal(reports[0]?.[0], CMD.cs_stat);
});
