import type { CommandRows } from "./rows.ts";

/** The kanban board and the forum. */
export const boardRows = {
  // Kanban projects and dashboard
  cs_kanban_get_projects_list: "",
  cs_kanban_add_project: "Name=1 dtDeadLine=3 State=4 Description=2",
  cs_kanban_edit_project: "ID=1 Name=2 dtDeadLine=4 State=5 Description=3",
  cs_kanban_get_project_info: "ID=1",
  cs_kanban_close_project: "ID=1",
  cs_kanban_reopen_project: "ID=1",
  cs_kanban_delete_project: "ID=1",
  cs_kanban_get_last_performers: "ID=1 Count=2",
  cs_kanban_get_dashboard: "Typical=1|false Done=2|false Archive=3|false",

  // Kanban stages
  cs_kanban_get_stages_list: "ID=1",
  cs_kanban_add_stage: "Name=1 Description=2 Position=3 ProjectID=4 Type=5",
  cs_kanban_modify_stage: "ID=1 Name=2 Description=3 Type=4",
  cs_kanban_delete_stage: "ID=1 ProjectID=2",

  // Kanban tasks, comments, tags and options
  cs_kanban_get_tasks_list: "IDS=1",
  cs_kanban_get_task_info: "ID=1",
  cs_kanban_add_task: 'IDStage=1 UINPerformer=2 Name=3 Desc=4 Priority=5 dtDeadLine=6 State=7 Tags=8|""',
  cs_kanban_task_edit: "ID=1 Name=3 Desc=4 Priority=5 dtDeadLine=6 State=7 UINPerformer=2 TagsAdded=8 TagsDeleted=9",
  cs_kanban_task_move: "ID=1 IDStage=2",
  cs_kanban_task_remove: "ID=1",
  cs_kanban_get_comments: "ID=1",
  cs_kanban_add_comment: "ID=1 CommentType=2 CommentText=3",
  cs_kanban_delete_comment: "ID=1 IDComment=2",
  cs_kanban_get_tags_list: "Typical=1|false Done=2|false Archive=3|false",
  cs_kanban_get_project_tags_list: "ProjectID=1",
  cs_kanban_get_personal_options: "",
  cs_kanban_save_personal_options: "1",

  // Forum
  cs_forum_get_structure: "",
  cs_forum_create_section: "ParentID=1 Weight=2 Caption=3",
  cs_forum_change_section: "ID=1 ParentID=2 Weight=3 Caption=4",
  cs_forum_delete_section: "ID=1",
  cs_forum_get_section_info: "ID=1",
  cs_forum_create_topic: "ParentID=1 Weight=2 Caption=3",
  cs_forum_change_topic: "ID=1 ParentID=2 Weight=3 Caption=4",
  cs_forum_delete_topic: "ID=1",
  cs_forum_get_topic_posts: "ID=1",
  cs_forum_create_post: "ParentID=1 Weight=2 Caption=3",
  cs_forum_change_post: "ID=1 ParentID=2 Weight=3 Caption=4",
  cs_forum_delete_post: "ID=1",
} satisfies CommandRows;
