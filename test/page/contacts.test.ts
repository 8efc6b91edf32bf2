import assert from "node:assert/strict";
import { test } from "node:test";
import "../../core/client/modules/ovtools/ovService/members.ts";
import type { ContactNode, ContactRecord } from "../../core/client/modules/ovtools/ovService/ovServiceChatTools.ts";
import { ovService } from "../../core/client/modules/ovtools/ovService/ovServices.ts";
import { filterContacts, sortContacts } from "../../core/client/source/components/contacts/contactLists.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import { findOnly, searchKey } from "../../core/client/source/ui/searchKey.ts";

const group = (GroupID: number, ParentID: number): ContactRecord => ({
  IsGroup: true,
  ID: -GroupID,
  GroupName: `Group ${GroupID}`,
  GroupID,
  ParentID,
});
const user = (UIN: number, ParentID: number): ContactRecord => ({
  ID: UIN,
  UIN,
  DisplayName: `User ${UIN}`,
  ParentID,
});

/** Returns the names as they are nested: "Group 1(User 2)". */
const drawn = (nodes: readonly ContactNode[]): string =>
  nodes.map((node) => node.DisplayName + (node.IsGroup ? `(${drawn(node.data)})` : "")).join(" ");

test("sorts contacts into groups in any order, and drops orphans", () => {
  ovConst.UserInfo.UIN = 7;
  const records = [
    user(1, 20), // before its group
    group(20, 10),
    group(10, 0),
    user(2, 0),
    user(3, -1), // not shown
    user(7, 10), // the own user
    user(4, 99), // of a group that never comes
    group(30, 31), // each inside the other
    group(31, 30),
  ];
  const tree = ovService.convertDataToTree(records);
  assert.equal(drawn(tree), "Group 10(Group 20(User 1)) User 2");
  assert.match(drawn(ovService.convertDataToTree(records, true)), /User 7/);

  ovService.updateStatuses(new Map([[1, 2]]), tree);
  const states = (nodes: readonly ContactNode[]): unknown[] =>
    nodes.flatMap((node) => (node.IsGroup ? states(node.data) : node.onlineState));
  assert.deepEqual(states(tree), [2, -1]);
});

test("lists groups by name first, then people by name or number", () => {
  ovConst.Lang = "uk";
  const named = (name: string, UIN: number, ParentID = 0) => ({ ...user(UIN, ParentID), DisplayName: name });
  const tree = ovService.convertDataToTree([
    named("Ярина", 9),
    named("Іван", 10),
    group(2, 0),
    named("Ґвен", 11, 2),
    group(1, 0),
  ]);
  sortContacts(tree, false);
  assert.equal(drawn(tree), "Group 1() Group 2(Ґвен) Іван Ярина");
  sortContacts(tree, true);
  assert.equal(drawn(tree), "Group 1() Group 2(Ґвен) Ярина Іван");
});

test("finds names whichever of them is written with diacritics", () => {
  const names = ["Tomáš Novák", "Łukasz Wójcik", "Андрій Бойко", "Søren Strauß"];
  const people = ovService.convertDataToTree(names.map((DisplayName, at) => ({ ...user(at + 1, 0), DisplayName })));
  const searches = { "novak tomas": 0, TOMÁŠ: 0, "lukasz wojcik": 1, андріи: 2, strauss: 3, Sören: 3 };
  for (const [typed, at] of Object.entries(searches)) {
    const words = searchKey(typed).split(" ");
    const found = filterContacts(people, { words, isShown: () => true }).left.get(undefined);
    assert.deepEqual(
      found?.map(({ DisplayName }) => DisplayName),
      [names[at]],
      typed,
    );
  }
});

test("takes an entered name for the only person it can mean", () => {
  const names = ["Олена Ковальчук", "Коваль, Олена", "John McArthur", "Lin Lind", "Lin Lindqvist"];
  const people = names.map((DisplayName, UIN) => ({ UIN, DisplayName }));
  const cases = { "олена коваль": 1, "коваль ол": undefined, mca: 2, lindq: 4, lind: undefined, rthur: undefined };
  for (const [typed, uin] of Object.entries(cases)) assert.equal(findOnly(people, typed)?.UIN, uin, typed);
  // The list is already filtered, here by a part of a word.
  assert.equal(findOnly(people.slice(2, 3), "rthur")?.UIN, 2);
});

test("builds a tree of 20,000 people and ten levels quickly", () => {
  const users = Array.from({ length: 20_000 }, (_, i) => user(i + 100, (i % 1000) + 1));
  const groups = Array.from({ length: 1000 }, (_, i) => group(i + 1, i % 10 ? i : 0)).reverse();
  // In microseconds of CPU time, which other programs don't prolong.
  const begin = process.cpuUsage();
  const tree = ovService.convertDataToTree([...users, ...groups]);
  assert.ok(process.cpuUsage(begin).user < 2_000_000);
  assert.equal(tree.length, 100);
});
