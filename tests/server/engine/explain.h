// EXPLAIN PLAN.
#pragma once

#include "server/engine/engine.h"
#include "server/language/parser.h"

namespace tervak::standin {

// Behind EXPLAIN: PLAN [SET STATEMENT_ID = '...'] [INTO table] FOR statement. Placeholders in it need no values.
void ExplainPlan(Engine& engine, Parser& parser);

}  // namespace tervak::standin
