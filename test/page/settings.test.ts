import assert from "node:assert/strict";
import { test } from "node:test";
import type { ClientSettings } from "../../core/client/modules/cmd/channelRecords.ts";
import { loadHostSettings } from "../../core/client/modules/controllers/hostSettings.ts";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";

const take = (client_settings: unknown) => {
  loadHostSettings({ client_settings, verdb: 3 } as ClientSettings);
  return ovConst.ClientSettings as Record<string, unknown>;
};

test("merges stored settings into the defaults, with the right types", () => {
  const settings = take({
    SpecialMessagesFontSize: "2",
    NetworkReconnectTime: " 15 s",
    GeneralConfirmExit: "no",
    AdditionalProgramCaption: "24/7 %nickname%",
    NetworkProxyUserPass: "007",
    AdditionalPrivateInfoFields: 5,
    ServID: "7",
  });
  assert.equal(settings.SpecialMessagesFontSize, 2);
  assert.equal(settings.NetworkReconnectTime, 15);
  assert.equal(settings.GeneralConfirmExit, "no");
  assert.equal(settings.AdditionalProgramCaption, "24/7 %nickname%");
  assert.equal(settings.NetworkProxyUserPass, "007");
  assert.equal(settings.AdditionalPrivateInfoFields, "5");
  assert.equal(settings.ServID, 7);
  assert.equal(settings.SendFilesBasePort, 10000);
  assert.equal(settings.EmbedSocialSnippets, 0, "posts of outside services wait for the user's consent");
  assert.equal(ovConst.ClientDbVer, 3);
});

test("keeps the settings if the stored ones can't be read", () => {
  for (const broken of ["{", "", null, [1], { SpecialMessagesFontSize: null, GeneralUITheme: {}, CRC32: [] }])
    take(broken);
  assert.equal(ovConst.ClientSettings.GeneralUITheme, "light");
  assert.ok(!("CRC32" in ovConst.ClientSettings), "what is no setting would keep all others from being stored");
  assert.equal(ovConst.ClientSettings.SpecialMessagesFontSize, 2);
});
